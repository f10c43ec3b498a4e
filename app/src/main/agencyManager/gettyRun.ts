import { error as logError, warn } from '../../platform/logger.ts';
import type { ScrapeResult, ScrapeSuccess } from '../../shared/agencies.ts';
import { formatLocalDate } from '../../shared/calendar.ts';
import { getAgency } from '../agencies/agencies.ts';
import { getAgencyState, updateAgencyState } from '../agencies/agencyState.ts';
import { systemClock } from '../common/clock.ts';
import { isDamage } from '../common/damage.ts';
import { t } from '../common/translations.ts';
import {
  getAssetSyncState, getDatabase, markAssetSyncComplete, markInitialImportComplete,
} from '../database/assetDatabase.ts';
import { getRunState, setRunState } from '../database/assetDb/runState.ts';
import { createSalesStore, type SalesStore } from '../database/assetDb/salesStore.ts';
import { inTransaction } from '../database/assetDb/transaction.ts';
import type { RawAssetRecord } from '../database/records.ts';
import { enrichAssetsFromSubmissions } from '../scraper/getty/contributor/enrichAssets.ts';
import { hasRunToday, previousMonthKey } from '../scraper/getty/contributor/gettySchedule.ts';
import { getCachedGettyPortfolioUrl } from '../scraper/getty/gettyPortfolioUrl.ts';
import { getEarnings, getStatement } from '../scraper/getty/index.ts';
import { GettyScrapeError, SiteError } from '../scraper/pages/siteError.ts';
import { closeScrapeWindow, createScrapeWindow } from './agencyWindows.ts';
import {
  areStatementsDue, compareSites, completeSoldItems, countPublicItems, type GettyRun, promoteAcceptedItems,
  renewSession, scanPublicItems, signIn, syncBatches,
} from './gettySteps.ts';
import { createProgressReporter, getGettyStages, sendToEveryWindow } from './progress.ts';
import { bookSales, findDue, markSalesRead, readSales } from './salesRead.ts';
import { adviseOnFailure, describeError, describeProblems, tolerate } from './updateProblems.ts';

/** When the last run began that has read the sales, and all else that the site has shown. */
const KEY_LAST_FULL_RUN = 'last_successful_run';

/** What a run needs of the world outside the database. */
const surroundings = { createScrapeWindow, sendProgress: sendToEveryWindow };

/**
 * Brings Getty Images up to date. The agency has three sites and monthly statements, and is asked for little: one full run
 * a day, and after that only the review states of uploads.
 */
export async function scrapeGettyUnlocked(
  { now = new Date(), clock = systemClock, isUnattended = false } = {}, outside = surroundings,
): Promise<ScrapeResult> {
  const state = getAgencyState('getty');
  const agency = { ...getAgency('getty'), portfolioUrl: getCachedGettyPortfolioUrl() ?? undefined };
  if (!state.enabled) return { success: false, message: t('scraper.loginRequired', { agency: agency.name }), state };

  const assetState = getAssetSyncState('getty');
  // What the site has refused in the day's full run can be refused for weeks: only who asks for an update gets another one.
  const statusOnly = hasRunToday(getRunState(getDatabase(), 'getty', KEY_LAST_FULL_RUN), now)
    && (isUnattended || hasRunToday(assetState.lastAssetSync, now));
  const store = createSalesStore(getDatabase(), 'getty', getStatement);
  const { isHistoryDue, isLackingDue } = findDue(store, clock);
  const areNewSalesDue = !statusOnly && (isHistoryDue || areStatementsDue(now));
  // After the day's full run, only who asks for an update gets what is lacking.
  const areSalesDue = areNewSalesDue || (isLackingDue && !(statusOnly && isUnattended));
  const stages = getGettyStages({ earnings: areSalesDue, statusOnly });
  const run: GettyRun = {
    agency, assetState, isFirstBuild: !assetState.initialImportComplete, isUnattended, now, today: formatLocalDate(now),
    failures: [], refusals: [], clock, report: createProgressReporter('getty', { stages }, outside.sendProgress),
    scrapeWindow: await outside.createScrapeWindow(agency), step: '',
  };
  try {
    return await readGetty(run, store, { statusOnly, areNewSalesDue, areSalesDue });
  } catch (error) {
    if (isDamage(error)) throw error;
    logError('[getty] Run failed:', error);
    const failure = describeFailure(error, run.step);
    return { success: false, ...failure, state: updateAgencyState('getty', { lastError: failure.errorReport }) };
  } finally {
    await closeScrapeWindow('getty', run.scrapeWindow);
  }
}

/** The user's message for a failure, and what a bug report may hold of it. */
export function describeFailure(error: unknown, currentStep: string) {
  const { name, message } = describeError(error);
  const { code, status } = error instanceof SiteError ? error : { code: null, status: null };
  const failure = error instanceof GettyScrapeError
    ? error
    : new GettyScrapeError({ step: currentStep, message: message || 'Unknown error', code, status });
  const errorReport = failure.toReport();
  const { step, kind, url, expected, found, attempts } = errorReport;
  return {
    message: adviseOnFailure(error, getAgency('getty').name) ?? t('scraper.gettyRunFailed', { step }),
    error: {
      name, message, stage: step, kind, status, expected, attempts,
      endpoint: url && new URL(url).pathname,
      found: found && JSON.stringify(found),
    },
    errorReport,
  };
}

/** `statusOnly`: the day's full run is done, and only the contributor site is read again. */
async function readGetty(
  run: GettyRun, store: SalesStore,
  { statusOnly, areNewSalesDue, areSalesDue }: Record<'statusOnly' | 'areNewSalesDue' | 'areSalesDue', boolean>,
): Promise<ScrapeSuccess> {
  const db = getDatabase();
  const take = <Result>(step: string, work: () => Promise<Result>): Promise<Result> => {
    run.step = step;
    return work();
  };
  const accountSummary = statusOnly ? null : await take('public-profile-url', () => signIn(run, 'summary'));
  const publicPart = {
    portfolio: null as object | null, publicScan: { run: false, reason: 'status-only' }, assetDetails: [] as RawAssetRecord[],
  };
  if (!statusOnly) {
    // Statements and uploads are on other sites. So a first build can do without it, too: the next run makes up for it.
    await tolerate(run, 'public-scan', async () => {
      const { portfolio, decision } = await take('public-counts', () => countPublicItems(run));
      const assetDetails = await take('public-scan', () => scanPublicItems(run, decision));
      Object.assign(publicPart, { portfolio, publicScan: decision, assetDetails });
    });
  }
  await take('login', () => signIn(run));
  // Refused right after a login, it need not be the session: the statements tell whether that holds. After today's whole run, none is read.
  const uploads = { ...run, canBeginAnew: hasRunToday(run.assetState.lastAssetSync, run.now) };
  const contributor = await tolerate(uploads, 'contributor-batches', () => take('contributor-batches', () => syncBatches(run)));
  await take('promote-accepted', () => promoteAcceptedItems(run));
  const enrichment = await take('enrich-assets', () => enrichAssetsFromSubmissions(db));
  const crossCheck = await take('cross-check', () => compareSites(run, publicPart.assetDetails));
  const refused = contributor?.warnings ?? [];
  const warnings = [...refused, ...crossCheck.warnings];
  for (const warning of warnings) warn(`[getty] ${warning}`);
  run.refusals.push(...refused.map(message => ({ name: 'Error', message, stage: 'contributor-batches' })));
  const sales = areSalesDue
    ? await take('earnings', () => renewSession(run, () => (
      readSales({ ...run, reader: { getEarnings } }, store, { areNewDue: areNewSalesDue }))))
    : null;
  // Before the search for sold items, which can take longer than the application is open, day after day.
  const booking = await take('normalize', () => bookSales(run, store, sales));
  if (!statusOnly) await take('reconcile', () => completeSoldItems(run));
  run.report('finishing');

  const { isFirstBuild, failures, now, clock } = run;
  // Only at the end: until then, what was stored has been seen by nobody, and the day does not count as done.
  inTransaction(db, () => {
    if (sales) markSalesRead(store, sales, clock);
    if (statusOnly) return;
    setRunState(db, 'getty', KEY_LAST_FULL_RUN, now.toISOString());
    if (failures.length === 0) markAssetSyncComplete('getty');
    // Until then, nothing of the agency is news. Uploads that can't be read put that off for one run only: they can stay away for weeks.
    if (isFirstBuild && (contributor || !sales?.isFirstImport)) markInitialImportComplete('getty');
  });
  const completedAt = new Date().toISOString();
  return {
    success: true,
    agencyId: 'getty',
    statusOnly,
    // Without a statement, the first import of sales stays open. What else has changed is news all the same.
    notificationBaselineOnly: isFirstBuild || (sales?.isHistory === true && sales.earnings?.initialImportComplete !== false),
    ...describeProblems(run, { booking, failures }),
    warnings,
    data: {
      accountSummary, ...publicPart, contributor, enrichment, crossCheck,
      earnings: sales?.earnings ?? {
        skipped: true, reason: 'outside-window-or-stored', statementMonth: statusOnly ? null : previousMonthKey(now),
      },
    },
    state: updateAgencyState('getty', { lastUpdate: completedAt, lastSync: completedAt, lastError: null }),
  };
}
