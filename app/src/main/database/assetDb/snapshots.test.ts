/*
 * Saves an account summary and a portfolio through the snapshot functions, then reads the raw
 * table rows back to check what reached each column. All tests share one database opened at load,
 * and each reads a different table, so their rows do not mix.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { saveAccountSummarySnapshot, savePortfolioSnapshot } from './snapshots.ts';
import { openTestDatabase } from './testDatabase.ts';

const db = openTestDatabase();

test('numbers of an account summary are stored as the agency shows them', () => {
  const scrapedAt = '2024-05-01T10:00:00.000Z';
  // A null summary writes no row, so the save after it gets id 1 and `others` stays empty.
  saveAccountSummarySnapshot('adobe', null);
  saveAccountSummarySnapshot('adobe', {
    contributorId: 204512345678,
    lifetimeDownloads: 1200,
    lifetimeEarnings: '$1,234.50',
    availableEarnings: 12.5,
    lifetimeItemPageViews: '340',
    scrapedAt,
  });
  const [row, ...others] = db.prepare<[], Record<string, unknown>>('SELECT * FROM account_summary_snapshots').all();
  assert.deepEqual(others, []);
  // The column decides the type, not the input: the number 1200 comes back as '1200', the text
  // '340' as 340.
  assert.deepEqual({ ...row, raw_json: null }, {
    id: 1,
    agency_id: 'adobe',
    contributor_id: '204512345678',
    contributor_name: null,
    public_profile_url: null,
    portfolio_text: null,
    lifetime_downloads: '1200',
    lifetime_earnings: '$1,234.50',
    available_earnings: '12.5',
    lifetime_item_page_views: 340,
    lifetime_artist_page_views: null,
    raw_json: null,
    scraped_at: scrapedAt,
  });
});

test('a portfolio snapshot keeps its extras in the record and gets a time when it has none', () => {
  savePortfolioSnapshot('pond5', { portfolioSize: 900, videos: 12 });
  // An array fits no column, so the save throws.
  assert.throws(() => savePortfolioSnapshot('pond5', { total: [900] as never }), TypeError);
  const row = db.prepare<[], Record<string, unknown>>('SELECT * FROM portfolio_snapshots').get()!;
  assert.equal(row.total, null);
  assert.equal(row.videos, 12);
  assert.equal(row.raw_json, '{"portfolioSize":900,"videos":12}');
  assert(Math.abs(Date.parse(String(row.scraped_at)) - Date.now()) < 60_000);
});
