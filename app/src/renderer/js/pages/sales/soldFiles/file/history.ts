/*
 * Lists a file's sales within the chosen period and exports the same selection. Drawing and
 * exporting both read the period from its controls, take the matching sales newest first and use
 * one set of columns, so a file has the rows that the table shows. The details come from the
 * caller; nothing is kept here between calls.
 */
import { type FileColumn, fillTable } from '../../../../../../shared/fileTable.ts';
import type { SoldFileDetails, SoldFileTransaction } from '../../../../../../shared/soldFiles.ts';
import { bindExports } from '../../../../controls/exportMenus.ts';
import { type Column, drawTable } from '../../../../controls/table.ts';
import { findElement } from '../../../../elements.ts';
import { t } from '../../../../shell/translations.ts';
import { getAgencyName } from '../../../../texts/agencyNames.ts';
import { formatMoney } from '../../../../texts/formats.ts';
import { shortDate } from '../formatting.ts';
import { bindPeriod, filteredTransactions, readPeriod, validPeriod } from './period.ts';
import { createAgencyName, getCountry, getFileName, writeCountry, writeTerm } from './texts.ts';

/** A column of the table and of the files that are made of it. */
type HistoryColumn = Column<SoldFileTransaction> & FileColumn<SoldFileTransaction, string>;

/**
 * Takes a getter, as the listeners are bound once while the dialog goes on to other files.
 */
export function bindHistory(getDetails: () => SoldFileDetails | null): void {
  bindPeriod('history', getDetails, () => {
    const details = getDetails();
    if (details) historyDetail(details);
  });
  bindExports(findElement('asset-history-exports'), format => exportHistory(getDetails()!, format), () => {
    showStatus(t('salesDetailExtra.failed'));
  });
}

/** Every sale of the period, from the newest on. */
export function historyDetail(details: SoldFileDetails): void {
  const period = readPeriod('history');
  const isValid = validPeriod(period);
  // The reversal must be a copy: for all time the filter returns the array of the details itself,
  // and bindPeriod needs that oldest first.
  const rows = filteredTransactions(details, period).toReversed();
  showStatus(isValid ? '' : t('salesDetailExtra.invalid'));
  // An invalid period also gives no rows, but then the status tells why, so the note about an
  // empty list stays hidden.
  findElement('asset-history-empty').hidden = rows.length > 0 || !isValid;
  drawTable(findElement('asset-history-table'), { columns: listColumns(), rows });
}

function listColumns(): HistoryColumn[] {
  const columns: Omit<HistoryColumn, 'heading'>[] = [
    { name: 'date', ...writeStored(({ date }) => date, shortDate) },
    {
      name: 'agency',
      createContent: ({ agencyId }) => createAgencyName(agencyId),
      getCell: ({ agencyId }) => getAgencyName(agencyId),
    },
    {
      name: 'earnings',
      isNumber: true,
      createContent: ({ earnings }) => formatMoney(earnings),
      // Earnings of 6 become US$6.00 in a PDF and a plain 6.00 in a CSV file.
      getCell: ({ earnings }, format) => (format === 'pdf' ? formatMoney(earnings) : earnings.toFixed(2)),
    },
    { name: 'product', ...writeStored(({ productType }) => productType, writeTerm) },
    { name: 'licence', ...writeStored(({ licenseType }) => licenseType, writeTerm) },
    { name: 'country', ...writeStored(getCountry, writeCountry) },
  ];
  return columns.map(column => ({ ...column, heading: t(`salesDetail.${column.name}`) }));
}

/** In words for readers; a CSV file has the same values in every language. */
function writeStored(
  read: (sale: SoldFileTransaction) => string, write: (value: string) => string,
): Pick<HistoryColumn, 'createContent' | 'getCell'> {
  // A sale stored with the country US reads United States in the table and in a PDF, but stays US
  // in a CSV file.
  return {
    createContent: sale => write(read(sale)),
    getCell: (sale, format) => (format === 'pdf' ? write(read(sale)) : read(sale)),
  };
}

async function exportHistory(details: SoldFileDetails, wanted: string): Promise<void> {
  const period = readPeriod('history');
  // Leaves before the status is cleared, so the message about the invalid period stays.
  if (!validPeriod(period)) return;
  showStatus('');
  const format = wanted === 'pdf' ? 'pdf' : 'csv';
  await window.api.exportSales2History({
    format,
    title: getFileName(details),
    period: period.isCustom ? `${shortDate(period.from)} — ${shortDate(period.to)}` : t('salesDetail.allTime'),
    ...fillTable(listColumns(), filteredTransactions(details, period).toReversed(), format),
  });
}

function showStatus(text: string): void {
  findElement('asset-history-status').textContent = text;
}
