/*
 * Turns the sales statistics' payments without a portfolio item into a CSV or PDF file and offers
 * it for saving. The format is settled first, then the whole file is built in memory, and only
 * then does saving begin, so unusable input fails before that. Both formats share one column list:
 * the cell functions receive the format, so CSV keeps raw values while the PDF gets translated
 * categories and numbers in the user's language.
 */
import type { AppWindow, FileToSave } from '../../platform/types.ts';
import { LOCALES } from '../../shared/application.ts';
import { formatUtcDate } from '../../shared/calendar.ts';
import { type FileColumn, fillTable } from '../../shared/fileTable.ts';
import {
  PAYOUT_CATEGORIES, type SalesStats, type UnattributedPayoutDetail, type UnattributedPayoutsExport,
  type UnattributedPayoutsQuery,
} from '../../shared/salesStats.ts';
import { createCsv } from '../common/csv.ts';
import { getLanguage, t } from '../common/translations.ts';
import { formatNumber } from '../notifications/formatNumber.ts';
import { createPrintedPage, escapeHtml, printTable, readPrintedLogo } from './printedPage.ts';
import { saveExport } from './saveExport.ts';

/**
 * The headings go into the CSV as they stand, and for the PDF they end the translation keys, so a
 * renamed heading needs a text under its new name.
 */
const COLUMNS: FileColumn<UnattributedPayoutDetail>[] = [
  { heading: 'Category', getCell: writeCategory },
  { heading: 'Agency', getCell: ({ agencyName }) => agencyName },
  { heading: 'Transaction ID', getCell: ({ transactionId }) => transactionId },
  { heading: 'Sale date', getCell: getDay },
  { heading: 'Earnings USD', getCell: writeEarnings },
  { heading: 'Transaction type', getCell: ({ transactionType }) => transactionType },
  { heading: 'Product type', getCell: ({ productType }) => productType },
  { heading: 'License type', getCell: ({ licenseType }) => licenseType },
  { heading: 'Asset ID', getCell: ({ assetId }) => assetId },
  { heading: 'Original filename', getCell: ({ originalFilename }) => originalFilename },
  { heading: 'Asset type', getCell: ({ assetType }) => assetType },
];

const STYLES = `
body { color: #292724; font-size: 10px; }
h1 { font-size: 16px; }
p, th { color: #665f58; }
table { width: 100%; border-spacing: 0; table-layout: fixed; }
tr { break-inside: avoid; }
th, td { padding: 4px 5px; border-bottom: 1px solid #dedbd6; text-align: left; vertical-align: top; }
th, td { overflow-wrap: anywhere; }
tbody tr:nth-child(even) { background: #f6f4f1; }`;

/** Writes the payments that belong to no portfolio item into a file of the user's choice. */
export async function exportUnattributedPayouts(
  window: AppWindow, stats: SalesStats, { period, format }: Partial<UnattributedPayoutsQuery>,
): Promise<UnattributedPayoutsExport> {
  // Anything other than 'pdf', a missing format included, becomes CSV.
  const chosen = format === 'pdf' ? 'pdf' : 'csv';
  const { canceled } = await saveExport(window, await createPayoutsFile(stats, period, chosen));
  return canceled ? { canceled } : { canceled, rows: stats.unattributedDetails.length, format: chosen };
}

export async function createPayoutsFile(
  stats: SalesStats | null | undefined, period: unknown, format: 'csv' | 'pdf',
  now = new Date(), readLogo = readPrintedLogo,
): Promise<FileToSave> {
  const payouts = stats?.unattributedDetails;
  // Missing statistics end here too, while an empty list passes and gives a file without payments.
  if (!Array.isArray(payouts)) throw new Error('Invalid unattributed payout export.');
  // The period only names the file and the subtitle; it filters no rows. '2024/05' becomes
  // '202405', and a period with no usable character becomes 'all'.
  const word = String(period ?? '').replace(/[^a-z\d-]/gi, '') || 'all';
  const name = `unattributed-payout-details-${word}-${formatUtcDate(now)}.${format}`;
  // Sorting works in place, so a copy is sorted to leave the order in the caller's statistics
  // alone.
  const { headers, rows } = fillTable(COLUMNS, [...payouts].sort(comparePayouts), format);
  // CSV leaves here with untranslated headings, before the logo is read.
  if (format === 'csv') return { name, content: createCsv([headers, ...rows]) };
  const logo = readLogo();
  const subtitle = t('salesStatsPage.payoutsSubtitle', {
    period: t(`salesStatsPage.payoutsPeriods.${word}`), count: formatNumber(rows.length),
  });
  const headings = headers.map(heading => t(`salesStatsPage.payoutsColumns.${heading}`));
  // Each part of the rows gets a complete page with the same headings, while the count in the
  // subtitle covers all rows.
  const content = await printTable(rows, part => createPrintedPage({
    paper: 'A4',
    title: t('salesStatsPage.payoutsTitle'),
    subtitle,
    logo,
    styles: STYLES,
    body: createTable(headings, part),
  }));
  return { name, content };
}

/** By day, then by agency and category; equal ones stay as they came. */
function comparePayouts(one: UnattributedPayoutDetail, other: UnattributedPayoutDetail): number {
  const getKeys = (payout: UnattributedPayoutDetail) => [getDay(payout), payout.agencyName, payout.category];
  const [keys, otherKeys] = [getKeys(one), getKeys(other)];
  // The first key that differs decides: same day but agencies 'A' and 'B' give a negative number,
  // whatever the categories. With three equal keys nothing is found, and 0 stands in.
  return keys.map((key, index) => key.localeCompare(otherKeys[index]!)).find(order => order !== 0) ?? 0;
}

function writeCategory({ category }: UnattributedPayoutDetail, format: string): string {
  // The own-property test keeps a category such as 'constructor' from finding an inherited member.
  // A category that isn't listed is printed as it came.
  const key = Object.hasOwn(PAYOUT_CATEGORIES, category) && PAYOUT_CATEGORIES[category];
  return format === 'pdf' && key ? t(`salesStatsPage.${key}`) : category;
}

function writeEarnings({ earnings }: UnattributedPayoutDetail, format: string): number | string {
  // Without this limit, toLocaleString would round to three decimals, and 0.12345 would print as
  // 0.123.
  const options = { useGrouping: false, maximumFractionDigits: 20 };
  return format === 'pdf' ? earnings.toLocaleString(LOCALES[getLanguage()], options) : earnings;
}

function getDay({ date }: UnattributedPayoutDetail): string {
  // Cutting the text, rather than parsing it, keeps the time zone from shifting the day. A missing
  // date becomes '', which sorts first.
  return (date ?? '').slice(0, 10);
}

function createTable(headers: string[], rows: unknown[][]): string {
  const createLine = (tag: 'td' | 'th', cells: unknown[]) =>
    `<tr>${cells.map(cell => `<${tag}>${escapeHtml(String(cell ?? ''))}</${tag}>`).join('')}</tr>`;
  return `<table><thead>${createLine('th', headers)}</thead>
<tbody>${rows.map(row => createLine('td', row)).join('\n')}</tbody></table>`;
}
