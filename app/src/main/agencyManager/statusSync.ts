import { debug, warn } from '../common/logger.ts';
import { getDatabase } from '../database/assetDatabase.ts';
import type { AccountSummary } from '../database/records.ts';
import type { RefreshRun } from './runSteps.ts';

/** Reads the status of the items that are not online yet. Returns how many left the open lists for an unknown place. */
export async function syncStatuses(
  { agency, reader, scrapeWindow, assetState }: RefreshRun, accountSummary: AccountSummary,
): Promise<number> {
  const { id: agencyId } = agency;
  const { warnings, gone = 0, resolvedAssets } = await reader.syncSubmissions({
    db: getDatabase(), agencyId, agency, scrapeWindow, knownAssetIds: assetState.knownAssetIds, accountSummary, log: debug,
  });
  for (const warning of warnings) warn(`[${agencyId}] ${warning}`);
  // Some agencies' readers look for such items online themselves.
  return resolvedAssets ? 0 : gone;
}
