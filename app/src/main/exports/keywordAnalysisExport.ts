/*
 * Turns keyword figures into a CSV file and hands it to the save step. The column list decides
 * headings and cells alike, `fillTable` applies it to the rows, and `createCsv` writes the result
 * with the headings as its first line.
 */
import type { AppWindow, FileToSave } from '../../platform/types.ts';
import { formatUtcDate } from '../../shared/calendar.ts';
import { type FileColumn, fillTable } from '../../shared/fileTable.ts';
import type { KeywordMetric } from '../../shared/keywords.ts';
import { createCsv } from '../common/csv.ts';
import { saveExport } from './saveExport.ts';

/**
 * The order here is the order in the file. Each heading stands with its getter, so moving or
 * removing an entry keeps headings and cells aligned.
 */
const COLUMNS: FileColumn<KeywordMetric>[] = [
  { heading: 'Keyword', getCell: ({ keyword }) => keyword },
  { heading: 'Assets', getCell: ({ assets }) => assets },
  { heading: 'Sold assets', getCell: ({ soldAssets }) => soldAssets },
  { heading: 'Sold %', getCell: ({ soldPercent }) => soldPercent },
  { heading: 'Downloads', getCell: ({ downloads }) => downloads },
  { heading: 'Earnings USD', getCell: ({ earnings }) => earnings },
  { heading: 'RPD USD', getCell: ({ rpd }) => rpd },
  { heading: 'Earnings per asset-day USD', getCell: ({ earningsPerAssetDay }) => earningsPerAssetDay },
  { heading: 'Agencies', getCell: ({ agencies }) => agencies },
];

/** Writes the keywords into a file of the user's choice. */
export async function exportKeywordAnalysis(window: AppWindow, rows: KeywordMetric[]): Promise<{ canceled: boolean }> {
  return saveExport(window, createKeywordFile(rows));
}

export function createKeywordFile(rows: KeywordMetric[], now = new Date()): FileToSave {
  // The file is built before `saveExport` is called, so a bad value rejects the export first. An
  // empty array is accepted.
  if (!Array.isArray(rows)) throw new Error('Invalid keyword export.');
  const table = fillTable(COLUMNS, rows, 'csv');
  return {
    name: `keyword-analysis-${formatUtcDate(now)}.csv`,
    content: createCsv([table.headers, ...table.rows]),
  };
}
