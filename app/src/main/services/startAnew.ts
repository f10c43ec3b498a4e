import { AGENCY_ORDER, type AgencyId, type AgencyState } from '../../shared/agencies.ts';
import { createDefaultAgencyState, getAgencyState, updateAgencyState } from '../agencies/agencyState.ts';
import { runAgencyTask } from '../agencyManager/taskQueue.ts';
import { noteFailure } from '../common/trouble.ts';
import { deleteDisownedRecords, disownRecords, hasDisownedRecords } from '../database/assetDb/agencyRecords.ts';
import type { Services } from './index.ts';

/** Deletes what the agency has of another account than the one that is signed in. Its next update is a first import. */
export function startAnew(agencyId: AgencyId, services: Services): Promise<AgencyState> {
  return runAgencyTask(agencyId, 'earnings', async () => {
    if (!getAgencyState(agencyId).otherAccount) throw new Error('No other account is signed in.');
    disownRecords(services.db, agencyId);
    await finishStartingAnew(agencyId, services);
    return getAgencyState(agencyId);
  });
}

/** Part of a task of the agency's queue: two accounts' records must never stand together. */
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

/** Goes on where the application has ended in the middle of it. */
export function resumeStartingAnew(services: Services): void {
  for (const agencyId of AGENCY_ORDER) {
    runAgencyTask(agencyId, 'earnings', () => finishStartingAnew(agencyId, services))
      .catch(error => noteFailure(`[${agencyId}] The former account's records could not be deleted:`, error));
  }
}
