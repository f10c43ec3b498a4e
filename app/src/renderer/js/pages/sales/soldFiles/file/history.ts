import type { SoldFileDetails, SoldFileTransaction } from '../../../../../../shared/soldFiles.ts';
import { bindExports } from '../../../../controls/exports.ts';
import { type Column, drawTable } from '../../../../controls/table.ts';
import { findElement } from '../../../../elements.ts';
import { t } from '../../../../shell/translations.ts';
import { getAgencyName } from '../../../../texts/agencyNames.ts';
import { formatMoney } from '../../../../texts/formats.ts';
import { shortDate } from '../formatting.ts';
import { bindPeriod, filteredTransactions, readPeriod, validPeriod } from './period.ts';
import { createAgencyName, getCountry, getFileName, writeTerm } from './texts.ts';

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
  const rows = filteredTransactions(details, period).toReversed();
  showStatus(isValid ? '' : t('salesDetailExtra.invalid'));
  findElement('asset-history-empty').hidden = rows.length > 0 || !isValid;
  drawTable(findElement('asset-history-table'), { columns: listColumns(), rows });
}

function listColumns(): Column<SoldFileTransaction>[] {
  const columns: Omit<Column<SoldFileTransaction>, 'heading'>[] = [
    { name: 'date', createContent: ({ date }) => shortDate(date) },
    { name: 'agency', createContent: ({ agencyId }) => createAgencyName(agencyId) },
    { name: 'earnings', isNumber: true, createContent: ({ earnings }) => formatMoney(earnings) },
    { name: 'product', createContent: ({ productType }) => writeTerm(productType) },
    { name: 'licence', createContent: ({ licenseType }) => writeTerm(licenseType) },
    { name: 'country', createContent: getCountry },
  ];
  return columns.map(column => ({ ...column, heading: t(`salesDetail.${column.name}`) }));
}

async function exportHistory(details: SoldFileDetails, format: string): Promise<void> {
  const period = readPeriod('history');
  if (!validPeriod(period)) return;
  showStatus('');
  await window.api.exportSales2History({
    format: format === 'pdf' ? 'pdf' : 'csv',
    title: getFileName(details),
    period: period.isCustom ? `${period.from} — ${period.to}` : t('salesDetail.allTime'),
    headers: listColumns().map(({ heading }) => heading),
    rows: filteredTransactions(details, period).toReversed().map(sale => [
      sale.date,
      getAgencyName(sale.agencyId),
      format === 'pdf' ? formatMoney(sale.earnings) : sale.earnings.toFixed(2),
      writeTerm(sale.productType),
      writeTerm(sale.licenseType),
      getCountry(sale),
    ]),
  });
}

function showStatus(text: string): void {
  findElement('asset-history-status').textContent = text;
}
