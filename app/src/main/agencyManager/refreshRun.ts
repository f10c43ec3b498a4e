import { debug, error as logError, info, warn } from '../../platform/logger.ts';
import type { AgencyId, ScrapeResult, ScrapeSuccess } from '../../shared/agencies.ts';
import { formatLocalDate } from '../../shared/calendar.ts';
import { getAgency } from '../agencies/agencies.ts';
import { getAgencyState, updateAgencyState } from '../agencies/agencyState.ts';
import { systemClock } from '../common/clock.ts';
import { isDamage } from '../common/damage.ts';
import { t } from '../common/translations.ts';
import { isOwnTrouble } from '../common/trouble.ts';
import { getAssetSyncState, getDatabase, saveAccountSummarySnapshot } from '../database/assetDatabase.ts';
import { countAssets } from '../database/assetDb/assetsStore.ts';
import { createSalesStore } from '../database/assetDb/salesStore.ts';
import { normalizePendingAssets } from '../database/normalization/assets/index.ts';
import type { AccountSummary } from '../database/records.ts';
import { getScraper } from '../scraper/index.ts';
import { createDetailsReading } from '../scraper/items/details.ts';
import type { ScrapeWindow } from '../scraper/pages/scrapeWindow.ts';
import { isOtherPage, isSessionEnd } from '../scraper/pages/siteError.ts';
import { requireStoredAccount } from './account.ts';
import { closeScrapeWindow, createScrapeWindow } from './agencyWindows.ts';
import { fetchRateOfBalance } from './balanceRate.ts';
import { askForDetails } from './lackingDetails.ts';
import { type OnlineScan, scanOnlineItems } from './onlineScan.ts';
import { checkPortfolio, isCheckDue } from './portfolioCheck.ts';
import { clearAgencyProgress, createProgressReporter, type ProgressReporter, sendToEveryWindow } from './progress.ts';
import type { RefreshRun } from './runSteps.ts';
import { checkSales, noteSilence, splitLooksBack } from './salesCheck.ts';
import { bookSales, markSalesRead, readSales } from './salesRead.ts';
import { isStuckAtFiles, shouldRefreshPortfolioAssets } from './scanSchedule.ts';
import { checkAgencySession } from './sessionCheck.ts';
import { adviseOnFailure, describeError, describeProblems, tolerate } from './updateProblems.ts';

/** What a run needs of the world outside the database. */
const surroundings = {
  checkAgencySession,
  createScrapeWindow,
  getScraper,
  // Loaded when it is first needed, as every reader is.
  scrapeGettyUnlocked: async (options: { now: Date; isUnattended: boolean }) => (await import('./gettyRun.ts')).scrapeGettyUnlocked(options),
  sendProgress: sendToEveryWindow,
  clock: systemClock,
};

/**
 * Brings one agency's data up to date. Call it as a task of the agency's queue. An unattended update, which nobody has
 * asked for just now, opens no login window.
 */
export async function scrapeAgencyUnlocked(
  agencyId: AgencyId, outside = surroundings, isUnattended = false,
): Promise<ScrapeResult> {
  try {
    const result = await scrapeAgencyRun(agencyId, outside, isUnattended);
    // A logout has closed the reading window meanwhile, and the error from that would tell the user nothing.
    if (!result.success && !getAgencyState(agencyId).enabled) return { ...result, message: askForLogin(agencyId) };
    updateAgencyState(agencyId, { updateProblem: result.success ? null : result.message });
    return result;
  } finally {
    clearAgencyProgress(agencyId, outside.sendProgress);
  }
}

/** `interrupted`: the progress of the run just before. It had met a signed-in page, but then the site asked for a login. */
export async function scrapeAgencyRun(
  agencyId: AgencyId, outside = surroundings, isUnattended = false, interrupted: ProgressReporter | null = null,
): Promise<ScrapeResult> {
  const startedAt = new Date().toISOString();
  const agency = getAgency(agencyId);
  const state = getAgencyState(agencyId);
  if (!state.enabled) return { success: false, message: askForLogin(agencyId), state };
  if (agencyId === 'getty') return outside.scrapeGettyUnlocked({ now: new Date(), isUnattended });

  const assetState = getAssetSyncState(agencyId);
  const isScanDue = shouldRefreshPortfolioAssets(assetState);
  const today = formatLocalDate(new Date(outside.clock.now()));
  const comparison = isCheckDue(agencyId, today);
  const areFilesLast = isStuckAtFiles(agencyId, assetState);
  const stages = { assets: isScanDue, areFilesLast, statuses: true, comparison };
  const report = interrupted ?? createProgressReporter(agencyId, stages, outside.sendProgress);
  report('session');
  info(`[${agencyId}] Portfolio asset refresh: ${isScanDue ? 'due' : 'already completed today; earnings only'}`);
  let checkedWindow: ScrapeWindow | undefined;
  const session = await outside.checkAgencySession(agencyId, {
    isUnattended,
    isLoginDoubtful: interrupted !== null,
    clock: outside.clock,
    createWindow: outside.createScrapeWindow,
    keepWindow: window => { checkedWindow = window; },
    // Nothing goes on without the user, who may have put another window before the login window.
    onLoginWindow: () => report('login'),
  });
  if (!session.success) {
    const { message = '', error } = session;
    return {
      success: false,
      message,
      ...(error && { error: { name: 'Error', message: error, stage: 'session' } }),
      state: getAgencyState(agencyId),
    };
  }

  const scrapeWindow = tellBotChecks(checkedWindow ?? await outside.createScrapeWindow(agency), report);
  // Where any page of the site counts as signed in, the check can have met one that everybody sees.
  let isCheckDoubtful = agency.authenticatedPath === undefined;
  try {
    const reader = await outside.getScraper(agencyId);
    const { clock } = outside;
    report('summary');
    const accountSummary = await reader.getAccountSummary(scrapeWindow, agency, clock);
    isCheckDoubtful = false;
    return await readAgency({
      startedAt, today, agency, reader, scrapeWindow, assetState, isScanDue, areFilesLast, isUnattended,
      canBeginAnew: !interrupted, details: createDetailsReading(clock, today), failures: [], refusals: [], clock, report,
    }, accountSummary);
  } catch (error) {
    if (isDamage(error)) throw error;
    logError(`[${agencyId}] Scrape failed:`, error);
    const isSignedOut = isSessionEnd(error) || (isCheckDoubtful && isOtherPage(error));
    if (interrupted || !isSignedOut) {
      const described = describeError(error);
      const message = adviseOnFailure(error, agency.name)
        ?? (isOwnTrouble(error) ? described.message : t('scraper.siteChanged', { agency: agency.name }));
      return { success: false, message, error: described, state: getAgencyState(agencyId) };
    }
  } finally {
    await closeScrapeWindow(agencyId, scrapeWindow);
  }
  return scrapeAgencyRun(agencyId, outside, isUnattended, report);
}

async function readAgency(run: RefreshRun, accountSummary: AccountSummary): Promise<ScrapeSuccess> {
  const { agency: { id: agencyId }, report, details, clock } = run;

  if (requireStoredAccount(agencyId, accountSummary, run.isUnattended)) {
    Object.assign(run, { assetState: getAssetSyncState(agencyId), isScanDue: true, areFilesLast: false });
  }
  const { assetState, areFilesLast } = run;
  const knownFiles = countAssets(agencyId);
  saveAccountSummarySnapshot(agencyId, accountSummary);
  info(`[${agencyId}] Known database assets:`, assetState.knownAssetIds.size);
  info(`[${agencyId}] Initial import complete:`, assetState.initialImportComplete);

  let scan = areFilesLast ? null : await readFiles(run, accountSummary);

  const store = createSalesStore(getDatabase(), agencyId);
  splitLooksBack(store, agencyId, run.today);
  const sales = await readSales(run, store, { accountSummary });
  const { earnings, isHistory } = sales;

  if (!areFilesLast) report('finishing');
  const booking = await bookSales(run, store, sales);
  await fetchRateOfBalance({ db: getDatabase() }, agencyId);
  markSalesRead(store, sales, clock);
  await noteSilence(run, store, sales, accountSummary);
  if (areFilesLast) {
    scan = await readFiles(run, accountSummary);
    report('finishing');
    await normalizePendingAssets(getDatabase(), { agencyId });
  }
  await tolerate(run, 'file-details', () => askForDetails(run), true);
  await tolerate(run, 'portfolio-check', () => checkPortfolio(run), true);
  // The files have just been counted anew.
  await checkSales(run, store, accountSummary);

  const reason = details.getReason();
  if (reason) run.refusals.push({ name: 'Error', message: reason, stage: 'file-details' });
  // What a first import has found has sold before. Without any new file, what has been sold is news, however long the others can't be read.
  const areFilesHistory = !assetState.initialImportComplete && countAssets(agencyId) > knownFiles;
  const completedAt = new Date().toISOString();
  const state = updateAgencyState(agencyId, { lastUpdate: completedAt, lastSync: completedAt });
  return {
    success: true,
    agencyId,
    notificationBaselineOnly: isHistory || areFilesHistory,
    ...(booking.withoutRate > 0 && { areRatesMissing: true }),
    ...describeProblems(run, { booking, failures: run.failures }),
    data: {
      accountSummary,
      portfolio: scan?.portfolio ?? null,
      assetDetails: scan?.assetDetails ?? [],
      portfolioSkipped: !run.isScanDue,
      earnings,
    },
    state,
  };
}

/** Looks for new files online, and at those in review. */
async function readFiles(run: RefreshRun, accountSummary: AccountSummary): Promise<OnlineScan | null> {
  const { agency, reader, scrapeWindow, assetState: { knownAssetIds }, areFilesLast, details, clock, report } = run;
  const { id: agencyId } = agency;
  const scan = run.isScanDue ? await tolerate(run, 'online-scan', () => scanOnlineItems(run, accountSummary), areFilesLast) : null;
  if (!run.isScanDue) info(`[${agencyId}] Online items are scanned once a day: skipped until the next local calendar day.`);

  report('statuses');
  await tolerate(run, 'status-sync', async () => {
    const { warnings } = await reader.syncSubmissions({
      db: getDatabase(), agencyId, agency, scrapeWindow, knownAssetIds, accountSummary, details, log: debug, clock,
    });
    for (const warning of warnings) warn(`[${agencyId}] ${warning}`);
  }, areFilesLast);
  return scan;
}

/**
 * Readers show their window only while the site asks whether the user is human. As another one can hide it, the progress
 * says so.
 */
function tellBotChecks(window: ScrapeWindow, report: ProgressReporter): ScrapeWindow {
  return {
    ...window,
    show: () => {
      report('botCheck');
      return window.show();
    },
    hide: () => {
      report.goOn();
      return window.hide();
    },
  };
}

function askForLogin(agencyId: AgencyId): string {
  return t('scraper.loginRequired', { agency: getAgency(agencyId).name });
}
