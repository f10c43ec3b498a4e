import { debug, warn } from '../common/logger.ts';
import { getDatabase } from '../database/assetDatabase.ts';
import type { AccountSummary } from '../database/records.ts';
import type { RefreshRun } from './runSteps.ts';

/** Reads the status of the items that are not online yet, and finds those that have come online. */
export async function syncStatuses(
  { agency, reader, scrapeWindow, assetState }: RefreshRun, accountSummary: AccountSummary,
): Promise<void> {
  const { id: agencyId } = agency;
  const { warnings } = await reader.syncSubmissions({
    db: getDatabase(), agencyId, agency, scrapeWindow, knownAssetIds: assetState.knownAssetIds, accountSummary, log: debug,
  });
  for (const warning of warnings) warn(`[${agencyId}] ${warning}`);
}
