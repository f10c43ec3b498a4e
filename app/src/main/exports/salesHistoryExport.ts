import type { AppWindow, FileToSave } from '../../platform/types.ts';
import type { SalesExportPayload } from '../../shared/sales.ts';
import { createCsv } from '../common/csv.ts';
import { cutText } from '../common/sanitizing.ts';
import { printTable, readPrintedLogo } from './printedPage.ts';
import { createSalesTablePage } from './salesTablePage.ts';
import { saveExport } from './saveExport.ts';

const MOST_COLUMNS = 24;
const LONGEST_TITLE = 150;
/** File systems take 255. The browser adds an ending of its own until the file is complete. */
const MOST_NAME_BYTES = 220;

/** Writes a table of the Sales page, which lists its columns itself, into a file of the user's choice. */
export async function exportSalesHistory(window: AppWindow, payload: unknown): Promise<{ canceled: boolean }> {
  return saveExport(window, await createSalesFile(payload));
}

export async function createSalesFile(payload: unknown): Promise<FileToSave> {
  if (!isSalesTable(payload)) throw new Error('Invalid sales export');
  const { format, headers, rows, tablePdf } = payload;
  const title = String(payload.title ?? '');
  const name = `${toFileName(title || 'asset')}-sales.${format}`;
  if (format === 'csv') return { name, content: createCsv([headers, ...rows]) };
  const table = { ...payload, title, period: String(payload.period ?? '') };
  const logo = tablePdf ? readPrintedLogo() : null;
  return { name, content: await printTable(rows, part => createSalesTablePage({ ...table, rows: part }, logo)) };
}

function isSalesTable(payload: unknown): payload is SalesExportPayload {
  const { format, headers, rows } = payload as SalesExportPayload;
  return (format === 'csv' || format === 'pdf')
    && Array.isArray(headers) && headers.length > 0 && headers.length <= MOST_COLUMNS
    && Array.isArray(rows) && rows.every(row => Array.isArray(row) && row.length === headers.length);
}

function toFileName(title: string): string {
  const name = cutText(title.replace(/[<>:"/\\|?*\0-\x1f]/g, '_'), LONGEST_TITLE);
  // `stream` leaves out the last letter if only some of its bytes are within the limit.
  return new TextDecoder().decode(new TextEncoder().encode(name).subarray(0, MOST_NAME_BYTES), { stream: true });
}
