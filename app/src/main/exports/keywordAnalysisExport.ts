import { saveFile } from '../../platform/index.ts';
import type { AppWindow, FileToSave } from '../../platform/types.ts';
import type { KeywordMetric } from '../../shared/keywords.ts';
import { formatUtcDate } from '../common/calendar.ts';
import { createCsv } from '../common/csv.ts';

const HEADERS = [
  'Keyword', 'Assets', 'Sold assets', 'Sold %', 'Downloads', 'Earnings USD', 'RPD USD', 'Earnings per asset-day USD',
  'Agencies',
];

/** Writes the keywords into a file of the user's choice. */
export async function exportKeywordAnalysis(window: AppWindow, rows: KeywordMetric[]): Promise<{ canceled: boolean }> {
  return saveFile(window, createKeywordFile(rows));
}

export function createKeywordFile(rows: KeywordMetric[], now = new Date()): FileToSave {
  if (!Array.isArray(rows)) throw new Error('Invalid keyword export.');
  return {
    name: `keyword-analysis-${formatUtcDate(now)}.csv`,
    content: createCsv([HEADERS, ...rows.map(row => [
      row.keyword, row.assets, row.soldAssets, row.soldPercent, row.downloads, row.earnings, row.rpd,
      row.earningsPerAssetDay, row.agencies,
    ])]),
  };
}
