import { getDatabase } from '../../database/assetDatabase.ts';

// By id, not by time: an address that was saved while the clock was a year ahead would stay the newest for a year.
const NEWEST_ADDRESS = `
  SELECT address FROM (
    SELECT 1 AS source, id, TRIM(public_profile_url) AS address FROM account_summary_snapshots WHERE agency_id = 'getty'
    UNION ALL
    SELECT 2, id, raw_json ->> 'publicProfileUrl' FROM portfolio_snapshots WHERE agency_id = 'getty' AND json_valid(raw_json)
  )
  WHERE address <> '' ORDER BY source, id DESC LIMIT 1`;

/** The contributor's public portfolio as an earlier run found it. */
export function getCachedGettyPortfolioUrl(): string | null {
  return getDatabase().prepare<[], string>(NEWEST_ADDRESS).pluck().get() ?? null;
}
