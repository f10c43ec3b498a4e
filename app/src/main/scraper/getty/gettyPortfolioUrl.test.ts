import assert from 'node:assert/strict';
import { test } from 'node:test';

import { saveAccountSummarySnapshot, savePortfolioSnapshot } from '../../database/assetDatabase.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { getCachedGettyPortfolioUrl } from './gettyPortfolioUrl.ts';

test('the public portfolio comes from the newest summary that has it, else from the portfolio counts', () => {
  const db = openTestDatabase();
  assert.equal(getCachedGettyPortfolioUrl(), null);
  savePortfolioSnapshot('getty', { publicProfileUrl: 'https://example.com/counts', scrapedAt: '2026-01-01' });
  savePortfolioSnapshot('getty', { scrapedAt: '2026-01-02' });
  db.exec("UPDATE portfolio_snapshots SET raw_json = '{damaged' WHERE scraped_at = '2026-01-02'");
  assert.equal(getCachedGettyPortfolioUrl(), 'https://example.com/counts');
  // Read while the computer's clock was a year ahead.
  saveAccountSummarySnapshot('getty', { publicProfileUrl: 'https://example.com/old', scrapedAt: '2027-01-01' });
  saveAccountSummarySnapshot('getty', { publicProfileUrl: ' https://example.com/new ', scrapedAt: '2026-01-02' });
  saveAccountSummarySnapshot('getty', { publicProfileUrl: ' ', scrapedAt: '2026-01-03' });
  assert.equal(getCachedGettyPortfolioUrl(), 'https://example.com/new');
});
