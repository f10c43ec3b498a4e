/*
 * Fills a demo database with saved searches and a past for each of them. A movable time drives it
 * all: the repository's clock and the simulated search sites both read it, so it has to be set
 * before each tracker is created and before each run. Every run searches the tracker's agencies
 * and stores where the contributor's own pictures were found.
 */
import type { Database } from 'better-sqlite3';

import { inTransaction } from '../../app/src/main/database/assetDb/transaction.ts';
import { createRankTrackingRepository } from '../../app/src/main/rankTracking/store.ts';
import { DAY_MS } from '../../app/src/shared/calendar.ts';
import type {
  RankObservation, RankTracker, ScheduleFrequency, SearchedAgencyId,
} from '../../app/src/shared/rankTracking.ts';
import type { Contributor } from '../sites/contributor.ts';
import { listResults, PAGE_SIZES } from '../sites/search.ts';

/**
 * The number of runs and the frequency together decide how far back a search's past reaches.
 */
const SEARCHES: { phrase: string; agencies: SearchedAgencyId[]; frequency: ScheduleFrequency; runs: number }[] = [
  { phrase: 'autumn', agencies: ['adobe', 'shutterstock', 'getty', 'pond5'], frequency: 'weekly', runs: 16 },
  { phrase: 'city night', agencies: ['adobe', 'shutterstock', 'getty'], frequency: 'monthly', runs: 3 },
  { phrase: 'beach drone', agencies: ['adobe', 'pond5'], frequency: 'manual', runs: 3 },
];

/** The demo contributor's saved searches, and what they have found until now. A folder that has some keeps them. */
export function saveTrackers(db: Database, contributor: Contributor): void {
  // Everything ran this morning or yesterday, so that nothing is due when the demo begins.
  const lastRun = new Date(contributor.now).setHours(7, 2, 0, 0);
  // At 06:30 today's 07:02 is still to come, so the last run moves to yesterday.
  const latest = lastRun < contributor.now ? lastRun : lastRun - DAY_MS;
  let time = latest;
  const repository = createRankTrackingRepository(db, () => time);
  if (repository.listTrackers().length > 0) return;
  // Read once for all runs; the keys are the asset IDs that the search results are matched with.
  const pictures = new Map((['adobe', 'shutterstock', 'getty', 'pond5'] as const).map(agencyId => (
    [agencyId, new Map(repository.ownedAssets(agencyId).map(item => [item.assetId, item]))])));

  function search(tracker: RankTracker, agencyId: SearchedAgencyId): RankObservation[] {
    const size = PAGE_SIZES[agencyId];
    const site = { contributor: { ...contributor, now: time }, getOrigin: () => '', isGenerous: true };
    // The contributor's results are picked out only after the cut, so the index counts everybody's
    // results. With 20 to a page, index 45 is rank 46, at position 6 of page 3.
    return listResults(site, agencyId, tracker.searchPhrase)
      .slice(0, tracker.pageDepth * size)
      .flatMap(({ id, title, isOwn }, index) => {
        const item = pictures.get(agencyId)!.get(String(id));
        return isOwn ? [{
          agencyId, assetId: String(id), originalFilename: item?.originalFilename ?? null, title,
          thumbnailUrl: item?.thumbnailUrl ?? null, resultUrl: null, found: true, rank: index + 1,
          page: Math.floor(index / size) + 1, pagePosition: (index % size) + 1, observedAt: new Date(time).toISOString(),
        }] : [];
      });
  }

  // One transaction for everything: a half-saved set would make the check above return early the
  // next time and never be completed.
  inTransaction(db, () => {
    for (const { phrase, agencies, frequency, runs } of SEARCHES) {
      const days = { manual: 20, daily: 1, weekly: 7, monthly: 30 }[frequency];
      // Created one interval before its first run: 16 weekly runs put this 112 days before the
      // latest, and the first run 105 days before it.
      time = latest - runs * days * DAY_MS;
      const { id } = repository.createTracker({ type: 'keyword', searchPhrase: phrase, agencies });
      repository.updateSchedule(id, { frequency, time: '07:00' });
      // Counts down to zero, so runs are stored oldest first and the last falls exactly on the
      // latest time.
      for (let run = runs - 1; run >= 0; run -= 1) {
        time = latest - run * days * DAY_MS;
        const { runId, tracker } = repository.startRun(id, frequency === 'manual' ? 'manual' : 'scheduled');
        const observations = tracker.agencies.flatMap(agencyId => search(tracker, agencyId));
        repository.finishRun(runId, tracker, { observations, pagesSucceeded: agencies.length * tracker.pageDepth });
      }
    }
  });
}
