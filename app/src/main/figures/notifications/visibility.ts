import type { Database } from 'better-sqlite3';

import { countAllPages } from '../../../shared/rankTracking.ts';

/** How many of the contributor's items a search has shown at an agency. */
export interface Visibility {
  agencyId: string;
  /** The name of the saved search. */
  search: string;
  latestRunId: string;
  latest: number;
  /** Of all comparable runs, the latest included. */
  maximum: number;
}

const SELECT_TRACKER = `
  SELECT name, page_depth AS pageDepth FROM rank_trackers WHERE id = ? AND type = 'keyword' AND enabled = 1`;
const SELECT_AGENCIES = 'SELECT agency_id FROM rank_tracker_agencies WHERE tracker_id = ? ORDER BY agency_id';
// A run that asked for other pages, or missed some, says nothing about a decline. One that is dated later than now ran while the
// computer's clock was ahead, and would pass for the latest until then.
const COUNT_FOUND = `
  SELECT runs.id, COUNT(DISTINCT COALESCE(
    'id:' || NULLIF(found.asset_id, ''), 'name:' || NULLIF(found.original_filename, ''), 'row:' || found.id
  )) AS items
  FROM rank_tracking_runs AS runs
  LEFT JOIN rank_tracking_observations AS found
    ON found.run_id = runs.id AND found.agency_id = @agencyId AND found.found = 1
  WHERE runs.tracker_id = @trackerId AND runs.status = 'complete' AND runs.started_at <= @now
    AND runs.pages_requested = @pages AND runs.pages_succeeded = @pages
  GROUP BY runs.id
  ORDER BY runs.started_at, runs.rowid`;

/** Of each agency that an enabled search for a keyword looks at, if it has a complete run. */
export function readVisibility(db: Database, trackerId: string, now: number): Visibility[] {
  const tracker = db.prepare<[string], { name: string; pageDepth: number }>(SELECT_TRACKER).get(trackerId);
  if (!tracker) return [];
  const { name: search, pageDepth } = tracker;
  const agencies = db.prepare<[string], string>(SELECT_AGENCIES).pluck().all(trackerId);
  const pages = countAllPages(agencies, pageDepth);
  const countFound = db.prepare<[object], { id: string; items: number }>(COUNT_FOUND);
  return agencies.flatMap(agencyId => {
    const runs = countFound.all({ agencyId, trackerId, pages, now: new Date(now).toISOString() });
    const latest = runs.at(-1);
    if (!latest) return [];
    const maximum = runs.reduce((most, { items }) => Math.max(most, items), 0);
    return { agencyId, search, latestRunId: latest.id, latest: latest.items, maximum };
  });
}
