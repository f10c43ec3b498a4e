import { getDatabase, saveAssets } from '../database/assetDatabase.ts';
import { debug, warn } from '../logger.ts';
import type { AccountSummary, SubmissionSyncResult } from '../scraper/records.ts';
import type { RefreshRun } from './refreshRun.ts';

/** Reads the status of the items that are not online yet. Returns how many left the open lists for an unknown place. */
export async function syncStatuses(run: RefreshRun, accountSummary: AccountSummary): Promise<number> {
  const { id } = run.agency;
  const { warnings, gone = 0, resolvedAssets } = await readStatusLists(run, accountSummary);
  for (const warning of warnings) warn(`[${id}] ${warning}`);
  // Some agencies' readers look for such items themselves and return those that came online.
  if (!resolvedAssets) return gone;
  saveAssets(id, resolvedAssets);
  return 0;
}

function readStatusLists(
  { agency, reader, scrapeWindow, assetState }: RefreshRun, accountSummary: AccountSummary,
): Promise<SubmissionSyncResult> {
  const context = {
    db: getDatabase(), agencyId: agency.id, log: debug, knownAssetIds: assetState.knownAssetIds, accountSummary,
  };
  if ('syncAdobeSubmissions' in reader) {
    return reader.syncAdobeSubmissions({ ...context, reader: reader.createAdobeReader(scrapeWindow) });
  }
  if ('syncPond5Submissions' in reader) {
    return reader.syncPond5Submissions({ ...context, reader: reader.createPond5Reader(scrapeWindow, agency) });
  }
  if ('syncShutterstockSubmissions' in reader) {
    const { contentStatusData } = accountSummary;
    return reader.syncShutterstockSubmissions({ ...context, scrapePage: scrapeWindow, contentStatusData });
  }
  return reader.syncSubmissions({ ...context, reader: reader.createReader(scrapeWindow) });
}
