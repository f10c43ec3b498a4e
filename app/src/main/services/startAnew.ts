import { AGENCY_ORDER, type AgencyId, type AgencyState } from '../../shared/agencies.ts';
import { createDefaultAgencyState, getAgencyState, updateAgencyState } from '../agencies/agencyState.ts';
import { runAgencyTask } from '../agencyManager/taskQueue.ts';
import { noteFailure } from '../common/trouble.ts';
import { deleteDisownedRecords, disownRecords, hasDisownedRecords } from '../database/assetDb/agencyRecords.ts';
import type { Services } from './index.ts';

/** Deletes the former account's records when another account is signed in. The agency's next update is a first import. */
export function startAnew(agencyId: AgencyId, services: Services): Promise<AgencyState> {
  return runAgencyTask(agencyId, 'earnings', async () => {
    if (!getAgencyState(agencyId).otherAccount) throw new Error('No other account is signed in.');
    disownRecords(services.db, agencyId);
    await finishStartingAnew(agencyId, services);
    return getAgencyState(agencyId);
  });
}

/** Runs only within a task of the agency's queue: a refresh beside it could mix the records of two accounts. */
export async function finishStartingAnew(
  agencyId: AgencyId, { db, thumbnailCache, readingThread, desktopWidget }: Services,
): Promise<void> {
  if (!hasDisownedRecords(db, agencyId)) return;
  const { lastUpdate, lastSync } = createDefaultAgencyState();
  updateAgencyState(agencyId, { lastUpdate, lastSync, lastError: null, otherAccount: null, updateProblem: null });
  readingThread.forgetAnswers();
  desktopWidget.notifyDataChanged();
  await deleteDisownedRecords(db, agencyId, thumbnailCache.forgetThumbnails);
}

/** Goes on with deletions in the middle of which the application has ended. */
export function resumeStartingAnew(services: Services): void {
  for (const agencyId of AGENCY_ORDER) {
    runAgencyTask(agencyId, 'earnings', () => finishStartingAnew(agencyId, services))
      .catch(error => noteFailure(`[${agencyId}] The former account's records could not be deleted:`, error));
  }
}
