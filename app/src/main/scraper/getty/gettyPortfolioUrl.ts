import { getDatabase } from '../../database/assetDatabase.ts';
import { parseJson } from '../../database/assetDb/helpers.ts';

// By id, not by time: an address that was saved while the clock was a year ahead would stay the newest for a year.
const NEWEST_PROFILE_URL = `
  SELECT TRIM(public_profile_url) FROM account_summary_snapshots
  WHERE agency_id = 'getty' AND TRIM(public_profile_url) <> ''
  ORDER BY id DESC LIMIT 1`;

const NEWEST_PORTFOLIOS = `
  SELECT raw_json FROM portfolio_snapshots
  WHERE agency_id = 'getty' ORDER BY id DESC LIMIT 20`;

/** The contributor's public portfolio as an earlier run found it. */
export function getCachedGettyPortfolioUrl(): string | null {
  const db = getDatabase();
  const profileUrl = db.prepare<[], string>(NEWEST_PROFILE_URL).pluck().get();
  if (profileUrl) return profileUrl;
  const portfolios = db.prepare<[], string>(NEWEST_PORTFOLIOS).pluck().all();
  const urls = portfolios.map(json => (parseJson(json) as { publicProfileUrl?: string } | null)?.publicProfileUrl);
  return urls.find(Boolean) ?? null;
}
