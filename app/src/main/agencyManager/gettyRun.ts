import { error as logError, warn } from '../../platform/logger.ts';
import type { RefreshError, ScrapeResult, ScrapeSuccess } from '../../shared/agencies.ts';
import { formatLocalDate } from '../../shared/calendar.ts';
import { getAgency } from '../agencies/agencies.ts';
import { getAgencyState, updateAgencyState } from '../agencies/agencyState.ts';
import { systemClock } from '../common/clock.ts';
import { isDamage } from '../common/damage.ts';
import { t } from '../common/translations.ts';
import { isOwnTrouble } from '../common/trouble.ts';
import {
  getAssetSyncState, getDatabase, markAssetSyncComplete, markInitialImportComplete,
} from '../database/assetDatabase.ts';
import { getRunState, setRunState } from '../database/assetDb/runState.ts';
import { createSalesStore, type SalesStore } from '../database/assetDb/salesStore.ts';
import { inTransaction } from '../database/assetDb/transaction.ts';
import type { AccountSummary, PortfolioSnapshot, RawAssetRecord } from '../database/records.ts';
import { hasRunToday, type ScanDecision } from '../scraper/getty/contributor/gettySchedule.ts';
import { getCachedGettyPortfolioUrl } from '../scraper/getty/gettyPortfolioUrl.ts';
import { getEarnings, getStatement } from '../scraper/getty/index.ts';
import { getSiteAdvice } from '../scraper/pages/siteAdvice.ts';
import { type ErrorReport, GettyScrapeError, isOutOfReach, isTimeout, SiteError } from '../scraper/pages/siteError.ts';
import { OtherAccountError } from './account.ts';
import { closeScrapeWindow, createScrapeWindow } from './agencyWindows.ts';
import {
  compareSites, completeSoldItems, countPublicItems, enrichPublicItems, findPublicProfile, type GettyRun,
  planStatements, promoteAcceptedItems, scanPublicItems, signIn, syncBatches,
} from './gettySteps.ts';
import { createProgressReporter, getGettyStages, sendToEveryWindow } from './progress.ts';
import { bookSales, findDue, markSalesRead, readSales, type SalesRead } from './salesRead.ts';
import { describeProblems } from './updateProblems.ts';

type GettyRunStep =
  | 'public-profile-url' | 'public-counts' | 'public-scan' | 'login' | 'contributor-batches' | 'promote-accepted'
  | 'enrich-assets' | 'cross-check' | 'earnings' | 'reconcile' | 'normalize';

type TakeStep = <Result>(step: GettyRunStep, work: () => Promise<Result>) => Promise<Result>;

interface PublicPart {
  accountSummary: AccountSummary | null;
  portfolio: PortfolioSnapshot | null;
  decision: ScanDecision;
  assets: RawAssetRecord[];
}

const KEY_LAST_SUCCESS = 'last_successful_run';
const NOT_READ: PublicPart = {
  accountSummary: null, portfolio: null, decision: { run: false, reason: 'status-only' }, assets: [],
};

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
  const { name } = getAgency('getty');
  if (!state.enabled) return { success: false, message: t('scraper.loginRequired', { agency: name }), state };

  const statusOnly = hasRunToday(getRunState(getDatabase(), 'getty', KEY_LAST_SUCCESS), now);
  const scrapeWindow = await outside.createScrapeWindow(getAgency('getty'));
  let currentStep: GettyRunStep = 'public-profile-url';
  const take: TakeStep = (step, work) => {
    currentStep = step;
    return work();
  };
  try {
    const agency = { ...getAgency('getty'), portfolioUrl: getCachedGettyPortfolioUrl() ?? undefined };
    const { isHistoryDue, isLackingDue } = findDue(openSalesStore(), clock);
    const statements = statusOnly ? { includeEarnings: false, statementMonth: null } : planStatements(now);
    statements.includeEarnings ||= !statusOnly && isHistoryDue;
    // After the day's full run, only who asks for an update gets what is missing.
    const areMissingDue = isLackingDue && !(statusOnly && isUnattended);
    const today = formatLocalDate(now);
    const stages = getGettyStages({ earnings: statements.includeEarnings || areMissingDue, statusOnly });
    const report = createProgressReporter('getty', { stages }, outside.sendProgress);
    const assetState = getAssetSyncState('getty');
    const run: GettyRun = { agency, scrapeWindow, assetState, now, today, refusals: [], clock, isUnattended, report };
    return await readGetty(run, { statusOnly, areMissingDue, ...statements }, take);
  } catch (error) {
    if (isDamage(error)) throw error;
    logError('[getty] Run failed:', error);
    const { message, report } = describeFailure(error, currentStep);
    return {
      success: false,
      message,
      error: toRefreshError(error, report),
      errorReport: report,
      state: updateAgencyState('getty', { lastError: report }),
    };
  } finally {
    await closeScrapeWindow('getty', scrapeWindow);
  }
}

/** The user's message for a failure, and what a bug report may hold of it. */
export function describeFailure(error: unknown, step: string): { message: string; report: ErrorReport } {
  const { name: agency } = getAgency('getty');
  const { code = null, status = null } = error instanceof SiteError ? error : {};
  const text = (error instanceof Error ? error.message : String(error ?? '')) || 'Unknown error';
  const failure = error instanceof GettyScrapeError ? error : new GettyScrapeError({ step, message: text, code, status });
  const message = (error instanceof OtherAccountError ? error.advice : getSiteAdvice(error, agency))
    ?? t('scraper.gettyRunFailed', { step: failure.step });
  return { message, report: failure.toReport() };
}

/** `statusOnly`: the day's full run is done, and only the contributor site is read again. */
async function readGetty(
  run: GettyRun,
  { statusOnly, areMissingDue, includeEarnings, statementMonth }: {
    statusOnly: boolean; areMissingDue: boolean; includeEarnings: boolean; statementMonth: string | null;
  },
  take: TakeStep,
): Promise<ScrapeSuccess> {
  const store = openSalesStore();
  let publicPart = NOT_READ;
  const failures: RefreshError[] = [];
  if (!statusOnly) {
    publicPart = { ...NOT_READ, accountSummary: await take('public-profile-url', () => findPublicProfile(run)) };
    try {
      const { portfolio, decision } = await take('public-counts', () => countPublicItems(run));
      const assets = await take('public-scan', () => scanPublicItems(run, decision));
      publicPart = { ...publicPart, portfolio, decision, assets };
    } catch (error) {
      // Statements and uploads are on other sites. But a first import needs all of them.
      const isOver = !run.assetState.initialImportComplete || (isOutOfReach(error) && !isTimeout(error));
      if (isOver || isOwnTrouble(error)) throw error;
      logError('[getty] The public portfolio could not be read; all else is updated:', error);
      failures.push(toRefreshError(error, describeFailure(error, 'public-scan').report));
    }
  }
  await take('login', () => signIn(run));
  const contributor = await take('contributor-batches', () => syncBatches(run));
  await take('promote-accepted', () => promoteAcceptedItems(run));
  const enrichment = await take('enrich-assets', enrichPublicItems);
  const crossCheck = await take('cross-check', () => compareSites(run, publicPart.assets));
  const warnings = [...contributor.warnings, ...crossCheck.warnings];
  for (const warning of warnings) warn(`[getty] ${warning}`);
  run.refusals.push(...contributor.warnings.map(message => ({ name: 'Error', message, stage: 'contributor-batches' })));
  const sales = includeEarnings || areMissingDue
    ? await take('earnings', () => readSales({ ...run, reader: { getEarnings } }, store, { areNewDue: includeEarnings }))
    : null;
  if (!statusOnly) await take('reconcile', () => completeSoldItems(run));
  run.report('finishing');
  const booking = await take('normalize', () => bookSales(run, store, sales));

  markComplete(run, !statusOnly && failures.length === 0, sales);
  const completedAt = new Date().toISOString();
  return {
    success: true,
    agencyId: 'getty',
    statusOnly,
    // Without a statement, the first import of sales stays open. What else has changed is news all the same.
    notificationBaselineOnly: !run.assetState.initialImportComplete
      || (sales?.isHistory === true && sales.earnings?.initialImportComplete !== false),
    ...describeProblems(run, { booking, failures }),
    warnings,
    data: {
      accountSummary: publicPart.accountSummary,
      portfolio: publicPart.portfolio,
      assetDetails: publicPart.assets,
      contributor,
      enrichment,
      crossCheck,
      publicScan: publicPart.decision,
      earnings: sales?.earnings ?? { skipped: true, reason: 'outside-window-or-stored', statementMonth },
    },
    state: updateAgencyState('getty', { lastUpdate: completedAt, lastSync: completedAt, lastError: null }),
  };
}

function openSalesStore(): SalesStore {
  return createSalesStore(getDatabase(), 'getty', getStatement);
}

/** Only at the end: until then, what was stored has been seen by nobody, and the day does not count as done. */
function markComplete({ assetState, now, clock }: GettyRun, isDayDone: boolean, sales: SalesRead | null): void {
  const db = getDatabase();
  inTransaction(db, () => {
    if (sales) markSalesRead(openSalesStore(), sales, clock);
    if (!isDayDone) return;
    if (!assetState.initialImportComplete) markInitialImportComplete('getty');
    markAssetSyncComplete('getty');
    setRunState(db, 'getty', KEY_LAST_SUCCESS, now.toISOString());
  });
}

function toRefreshError(error: unknown, report: ErrorReport): RefreshError {
  const { name, message } = error instanceof Error ? error : new Error(String(error));
  const { step: stage, kind, status, url, expected, found, attempts } = report;
  return {
    name, message, stage, kind, status, expected, attempts,
    endpoint: url && new URL(url).pathname,
    found: found && JSON.stringify(found),
  };
}
