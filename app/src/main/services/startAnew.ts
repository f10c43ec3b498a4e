import type { AgencyId, AgencyState } from '../../shared/agencies.ts';
import { createDefaultAgencyState, getAgencyState, updateAgencyState } from '../agencies/agencyState.ts';
import { runAgencyTask } from '../agencyManager/taskQueue.ts';
import { deleteRecords } from '../database/assetDb/agencyRecords.ts';
import type { Services } from './index.ts';

/** Deletes what the agency has of another account than the one that is signed in. Its next update is a first import. */
export function startAnew(
  agencyId: AgencyId, { db, thumbnailCache, readingThread, desktopWidget }: Services,
): Promise<AgencyState> {
  return runAgencyTask(agencyId, 'earnings', async () => {
    if (!getAgencyState(agencyId).otherAccount) throw new Error('No other account is signed in.');
    const filenames = deleteRecords(db, agencyId);
    const { lastUpdate, lastSync } = createDefaultAgencyState();
    const state = updateAgencyState(agencyId, { lastUpdate, lastSync, lastError: null, otherAccount: null });
    readingThread.forgetAnswers();
    desktopWidget.notifyDataChanged();
    await thumbnailCache.forgetThumbnails(filenames);
    return state;
  });
}
