import { isLeftPage } from '../../platform/errors.ts';
import { debug } from '../../platform/logger.ts';
import { getMonthNumber, toMonthKey } from '../../shared/calendar.ts';
import { getAgencyState } from '../agencies/agencyState.ts';
import {
  getAssetSyncState, getDatabase, saveAccountSummarySnapshot, saveAssets, savePortfolioSnapshot,
} from '../database/assetDatabase.ts';
import { countRecords } from '../database/assetDb/agencyRecords.ts';
import { getListedAssets } from '../database/assetDb/assetsStore.ts';
import { getLackingNotes, replaceLackingNotes } from '../database/assetDb/lackingNotes.ts';
import { getRunState, LATEST_STATEMENT } from '../database/assetDb/runState.ts';
import { saveInSlices } from '../database/assetDb/slices.ts';
import { getEarliestBatchDate } from '../database/assetDb/submissionBatches.ts';
import { getSubmissionIds } from '../database/assetDb/submissionsStore.ts';
import { inTransaction } from '../database/assetDb/transaction.ts';
import { getPortfolioTotal } from '../database/newestSnapshots.ts';
import { normalizePendingAssets } from '../database/normalization/assets/index.ts';
import type { AccountSummary, Lacking, PortfolioSnapshot, RawAssetRecord } from '../database/records.ts';
import { syncContributorBatches } from '../scraper/getty/contributor/contributorSync.ts';
import { evaluateCrossCheck } from '../scraper/getty/contributor/crossCheck.ts';
import { createEspClient } from '../scraper/getty/contributor/espClient.ts';
import {
  type ScanDecision, decidePublicScan, getEarningsPlan, getDueMonth, previousMonthKey,
} from '../scraper/getty/contributor/gettySchedule.ts';
import { getAssetsToPromote, getEspOnlyAssets } from '../scraper/getty/contributor/promoteAccepted.ts';
import { getAccountSummary, getAssetDetails, getPortfolio, reconcileMissingSoldAssets } from '../scraper/getty/index.ts';
import { SUBMISSION_STATUS } from '../scraper/getty/submissionModel.ts';
import { keepKnown } from '../scraper/items/details.ts';
import { isDue, noteLacking } from '../scraper/lacking.ts';
import { requestJson } from '../scraper/pages/requestKit.ts';
import { ERROR_KIND, GettyScrapeError, isSessionEnd, nullIfMissing } from '../scraper/pages/siteError.ts';
import { requireStoredAccount } from './account.ts';
import { ensureEspLogin } from './gettyLogin.ts';
import { takeOffMissing } from './portfolioCheck.ts';
import type { RefreshRun } from './runSteps.ts';
import { isPortfolioCheckDue, notePortfolioCheck } from './scanSchedule.ts';

/** What the steps of one run work with. Its agency has the address of the public portfolio, as soon as that is known. */
export interface GettyRun extends Omit<RefreshRun, 'startedAt' | 'reader' | 'isScanDue' | 'areFilesLast' | 'details'> {
  isFirstBuild: boolean;
  /** The whole run belongs to the day on which it began. */
  now: Date;
  /** Where the run is, for a report of its failure. */
  step: string;
}

// The items that the public list should hold. Those that were accepted and are not public yet have no status, and sold ones
// that were on no list (`missing_asset`) are shown only on pages of their own.
const SELECT_PUBLIC = `
  SELECT source_id FROM assets
  WHERE agency_id = 'getty' AND gone_since IS NULL AND status = 'online'
    AND COALESCE(json_extract(raw_json, '$.reconciliationReason'), '') <> 'missing_asset'`;

// Whether all statements of a month are stored. Those of several contracts, and of the two channels, can come out on
// different days. Only contracts and channels that had sales in the month before are sure to have a statement.
const IS_MONTH_STORED = `
  WITH statements AS (
    SELECT DISTINCT SUBSTR(sale_date, 1, 7) AS month, raw_json ->> 'earningsChannel' AS channel,
      raw_json ->> '$.sourceRow."Contract ID"' AS contract
    FROM earnings
    WHERE agency_id = 'getty' AND sale_date BETWEEN @monthBefore AND @month || '~' AND json_valid(raw_json)
  )
  SELECT EXISTS (SELECT 1 FROM statements WHERE month = @month) AND NOT EXISTS (
    SELECT channel, contract FROM statements WHERE month = @monthBefore
    EXCEPT SELECT channel, contract FROM statements WHERE month = @month
  )`;

/**
 * Whether this run reads new statements. To spare the site a daily question, it does so only on the days of the month when
 * they come out. An account without sales, or without an update on those days, does not wait for those of the next month.
 */
export function areStatementsDue(now: Date): boolean {
  const db = getDatabase();
  const month = previousMonthKey(now);
  const monthBefore = toMonthKey(getMonthNumber(month) - 1);
  const previousMonthStored = db.prepare<[object], number>(IS_MONTH_STORED).pluck().get({ month, monthBefore }) === 1;
  // No latest statement is noted before the first import is complete.
  const isOverdue = (getRunState(db, 'getty', LATEST_STATEMENT) ?? '') < getDueMonth(now);
  return isOverdue || getEarningsPlan({ date: now, previousMonthStored }).includeEarnings;
}

/**
 * Leaves the window on the contributor site, from which its interface is asked. After a login, the account can be another one, and a
 * portfolio that `hasMoved` has another address: then the account is read anew, and returned.
 */
export async function signIn(run: GettyRun, stage = 'session', hasMoved = false): Promise<AccountSummary | null> {
  const { agency, scrapeWindow, clock, report } = run;
  report(stage);
  await ensureEspLogin(run);
  // If the sign-in has waited for the user, the progress still says so.
  report.goOn();
  if (!hasMoved && getAgencyState('getty').isAccountKnown) return null;

  const accountSummary = await getAccountSummary(scrapeWindow, agency, clock);
  if (requireStoredAccount('getty', accountSummary)) {
    Object.assign(run, { assetState: getAssetSyncState('getty'), isFirstBuild: true });
  }
  saveAccountSummarySnapshot('getty', accountSummary);
  agency.portfolioUrl = accountSummary.publicProfileUrl ?? agency.portfolioUrl;
  await signIn(run, stage);
  return accountSummary;
}

/** Counts what buyers can find, and decides by that whether to look for new items there. */
export async function countPublicItems(run: GettyRun) {
  const { isFirstBuild, now, today } = run;
  const db = getDatabase();
  const portfolio = await findPortfolio(run);
  if (!portfolio) return { portfolio, decision: { run: false, reason: 'no-portfolio' } };
  const publicCount = portfolio.portfolioSize as number;
  const lacking = getLackingNotes(db, 'getty', ['list', 'batch']);
  const decision = decidePublicScan({
    initialImportComplete: !isFirstBuild,
    publicCount,
    previousPublicCount: getPortfolioTotal(db, 'getty'),
    isCheckDue: isPortfolioCheckDue(db, 'getty', publicCount, now)
      || lacking.some(note => note.kind === 'list' && isDue(note, today)),
    areBatchesLacking: lacking.some(({ kind }) => kind === 'batch'),
  });
  savePortfolioSnapshot('getty', portfolio);
  return { portfolio, decision };
}

/**
 * The contributor can rename the portfolio. Then it has another address, which the account tells, and the old one shows nothing. Null when
 * there is none, as before the first item is public.
 */
async function findPortfolio(run: GettyRun): Promise<PortfolioSnapshot | null> {
  const { agency, scrapeWindow, clock, report } = run;
  const db = getDatabase();
  const look = async () => (agency.portfolioUrl ? nullIfMissing(getPortfolio(scrapeWindow, agency, clock)) : null);
  report('portfolio');
  const hadItems = Boolean(getPortfolioTotal(db, 'getty'));
  const portfolio = await look();
  if (portfolio && (portfolio.portfolioSize || !hadItems)) return portfolio;
  const accountSummary = await signIn(run, 'portfolio', true);
  const found = await look();
  if (found || !(hadItems || countRecords(db, 'getty').sales > 0)) return found;
  throw new GettyScrapeError({
    step: 'public-profile-url', kind: ERROR_KIND.SHAPE, expected: 'publicProfileUrl', found: accountSummary,
    message: 'The public portfolio address was not found on the account page.',
  });
}

/**
 * Compares the store with the public site. Returns the items that the store lacked, or knew only from their batches; others
 * are saved again when their title has changed.
 */
export async function scanPublicItems(
  { agency, scrapeWindow, assetState, now, today, refusals, clock, report }: GettyRun, decision: ScanDecision,
): Promise<RawAssetRecord[]> {
  const db = getDatabase();
  debug(`[getty] Public scan: ${decision.run ? 'running' : 'skipped'} (${decision.reason}).`);
  if (!decision.run) {
    report.drop('assets');
    return [];
  }
  report('assets');
  const espOnlyIds = new Set((await getEspOnlyAssets(db)).map(({ sourceId }) => sourceId));
  const isKnown = (id: string): boolean => assetState.knownAssetIds.has(id) && !espOnlyIds.has(id);
  const lacking: Lacking[] = [];
  const shown = await getAssetDetails(scrapeWindow, agency, {}, {
    includeBatches: false,
    clock,
    onProgress: (current, total) => report('assets', current, total),
    onCutOff: message => {
      lacking.push({ kind: 'list', what: '' });
      refusals.push({ name: 'Error', message, stage: 'public-scan' });
    },
  });
  const assets = new Map(shown.map(asset => [String(asset.id).trim(), asset]));
  // The store knows more than the public site: from the batches, for example.
  const renamed = [...getListedAssets('getty', [...assets.keys()].filter(isKnown))]
    .flatMap(([id, known]) => (assets.get(id)!.title === known.title ? [] : [keepKnown(known, assets.get(id)!)]));
  const newAssets = [...assets].flatMap(([id, asset]) => (isKnown(id) ? [] : [asset]));
  await saveInSlices(db, [...newAssets, ...renamed], slice => saveAssets('getty', slice));

  const total = getPortfolioTotal(db, 'getty');
  inTransaction(db, () => {
    // Of a large portfolio the site shows its visitors only the beginning: what is missing there need not be gone.
    if (assets.size >= (total ?? Infinity)) {
      const ids = new Set([...db.prepare<[], string>(SELECT_PUBLIC).pluck().all(), ...assets.keys()]);
      takeOffMissing(agency, Array.from(ids, id => ({ id, isMet: assets.has(id), isNew: !isKnown(id) })), total);
    }
    const notes = getLackingNotes(db, 'getty', ['list']);
    replaceLackingNotes(db, 'getty', notes, noteLacking(notes, () => true, lacking, today));
    notePortfolioCheck(db, 'getty', total, now);
  });
  return newAssets;
}

/**
 * The site drops its sessions often. Then the run signs in, and the step begins once more. That can be several times, as long as less
 * of it is left each time.
 */
export async function renewSession<Result>(run: GettyRun, step: () => Promise<Result>, countLeft = () => 0): Promise<Result> {
  for (let mostLeft = Infinity; ;) {
    try {
      return await step();
    } catch (error) {
      const left = countLeft();
      // The contributor page makes way for the sign-in page when its own requests fail.
      if (left >= mostLeft || !(isLeftPage(error) || isSessionEnd(error))) throw error;
      mostLeft = left;
      debug('[getty] The site has ended the session. Signing in again and retrying.');
      await signIn(run);
    }
  }
}

/** Reads the review states of everything that was uploaded. */
export function syncBatches(run: GettyRun) {
  const { scrapeWindow, clock, report } = run;
  report('batches');
  let left = Number.MAX_VALUE;
  return renewSession(run, () => syncContributorBatches({
    client: createEspClient(path => requestJson(scrapeWindow, path), clock),
    db: getDatabase(),
    // Whatever comes of it, the next request will tell.
    refresh: () => scrapeWindow.load(scrapeWindow.getUrl()).catch(() => {}),
    onProgress: (fetched, total) => {
      left = total - fetched;
      report('batches', fetched, total);
    },
    clock,
  }), () => left);
}

/** Accepted items belong to the portfolio, also before buyers can find them. */
export async function promoteAcceptedItems({ report }: GettyRun): Promise<void> {
  report('processing');
  for await (const assets of getAssetsToPromote(getDatabase())) saveAssets('getty', assets);
}

/** Whether the public site and the batches tell the same. The first scan returns the whole portfolio, none of it new. */
export async function compareSites({ isFirstBuild, now }: GettyRun, publicAssets: RawAssetRecord[]) {
  const db = getDatabase();
  return evaluateCrossCheck({
    newPublicAssets: isFirstBuild ? [] : publicAssets,
    acceptedIds: new Set(getSubmissionIds(db, 'getty', { statuses: [SUBMISSION_STATUS.ACCEPTED] })),
    waiting: await getEspOnlyAssets(db),
    earliestBatchDate: getEarliestBatchDate(db, 'getty'),
    now,
  });
}

/**
 * Looks for sold items that neither site lists, and for the names of files that only the statements have. Which items have a name, their
 * normalised columns tell.
 */
export async function completeSoldItems({ scrapeWindow, clock, report }: GettyRun): Promise<void> {
  const db = getDatabase();
  report('reconcile');
  await reconcileMissingSoldAssets(scrapeWindow, db, {
    onBatch: assets => saveInSlices(db, assets, slice => saveAssets('getty', slice, { areListed: false })),
    onProgress: (current, total) => report('reconcile', current, total),
    clock,
  });
  await normalizePendingAssets(db, { agencyId: 'getty' });
}
