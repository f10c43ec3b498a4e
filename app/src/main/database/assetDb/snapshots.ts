/*
 * Appends readings of an agency's account and portfolio figures as new rows; nothing here updates
 * or deletes an earlier one. Each exported function picks its record's fields in column order and
 * hands them, with its own SQL, to one shared writer. That writer adds the agency, the whole
 * record as JSON and the time, then runs the insert.
 */
import { info } from '../../../platform/logger.ts';
import type { AccountSummary, PortfolioSnapshot } from '../records.ts';
import { getDatabase } from './connection.ts';
import { toColumnValue } from './helpers.ts';

const SAVE_ACCOUNT_SUMMARY = `
  INSERT INTO account_summary_snapshots (
    agency_id, contributor_id, contributor_name, public_profile_url, portfolio_text,
    lifetime_downloads, lifetime_earnings, available_earnings,
    lifetime_item_page_views, lifetime_artist_page_views, raw_json, scraped_at
  ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`;

/**
 * `saveSnapshot` binds by position: agency first, then the caller's values, then JSON and time. A
 * new column needs its field at the same place in `values`.
 */
const SAVE_PORTFOLIO = `
  INSERT INTO portfolio_snapshots (
    agency_id, total, photos, videos, vectors, illustrations, raw_json, scraped_at
  ) VALUES (?, ?, ?, ?, ?, ?, ?, ?)`;

export function saveAccountSummarySnapshot(agencyId: string, summary: AccountSummary | null | undefined): void {
  if (!summary) return;
  const values = [
    summary.contributorId, summary.contributorName, summary.publicProfileUrl, summary.portfolioText,
    summary.lifetimeDownloads, summary.lifetimeEarnings, summary.availableEarnings,
    summary.lifetimeItemPageViews, summary.lifetimeArtistPageViews,
  ];
  saveSnapshot(SAVE_ACCOUNT_SUMMARY, agencyId, summary, values);
  info(`[database] Saved ${agencyId} account summary snapshot.`);
}

export function savePortfolioSnapshot(agencyId: string, portfolio: PortfolioSnapshot | null | undefined): void {
  if (!portfolio) return;
  const values = [portfolio.total, portfolio.photos, portfolio.videos, portfolio.vectors, portfolio.illustrations];
  saveSnapshot(SAVE_PORTFOLIO, agencyId, portfolio, values);
  info(`[database] Saved ${agencyId} portfolio snapshot.`);
}

function saveSnapshot(sql: string, agencyId: string, record: { scrapedAt?: string }, values: unknown[]): void {
  const scrapedAt = record.scrapedAt ?? new Date().toISOString();
  // The whole record goes in as JSON, so a field without a column, such as `portfolioSize`, is
  // still kept there.
  getDatabase().prepare(sql).run([agencyId, ...values.map(toColumnValue), JSON.stringify(record), scrapedAt]);
}
