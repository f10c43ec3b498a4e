/*
 * Fills the breakdown tab from the transactions of one file: rings for the product types and for
 * each agency's licences, a table of countries, and a table of usage rights where there are some.
 * The tab is rebuilt whole at each call. The countries come from groupSales, which counts a sale
 * with negative earnings in the earnings but not in the downloads.
 */
import type { SoldFileDetails, SoldFileTransaction } from '../../../../../../shared/soldFiles.ts';
import { createMeter } from '../../../../charts/lengths.ts';
import { drawTable } from '../../../../controls/table.ts';
import { createElement, findElement } from '../../../../elements.ts';
import { t } from '../../../../shell/translations.ts';
import { getAgencyName } from '../../../../texts/agencyNames.ts';
import { formatMoney, formatPercent } from '../../../../texts/formats.ts';
import { countSales, shortDate } from '../formatting.ts';
import { groupSales } from './groups.ts';
import { createRing } from './ring.ts';
import { createAgencyName, getCountry, writeCountry } from './texts.ts';

/** What kinds of sales there were, where the buyers are, and what they may do with the file. */
export function breakdownDetail({ transactions }: SoldFileDetails): void {
  // Sorted, so that the licence rings keep the same order whichever agency sold first.
  const agencies = [...new Set(transactions.map(({ agencyId }) => agencyId))].sort();
  // The transactions run from the oldest to the newest, as the history chart relies on too, so
  // reversing puts the latest on top.
  const withRights = transactions.filter(({ rightsUsage }) => rightsUsage).toReversed();
  const licenceType = t('salesDetail.licenceType');
  findElement('asset-breakdown').replaceChildren(
    createElement('div', { className: 'asset-rings' },
      createRing('productType', t('salesDetail.productType'), transactions, ({ productType }) => productType),
      ...agencies.map(id => createRing(
        `licence:${id}`, `${licenceType} · ${getAgencyName(id)}`, transactions.filter(({ agencyId }) => agencyId === id),
        ({ licenseType }) => licenseType))),
    createSection('salesDetail.countries', countryBreakdown(transactions)),
    ...(withRights.length > 0 ? [createSection('salesDetail.rights', createRightsTable(withRights))] : []));
}

function countryBreakdown(transactions: SoldFileTransaction[]): HTMLElement {
  // Grouped by the written name, so sales whose countries read the same share a row. Rows with
  // equally many downloads stay in the order in which they first occurred, as the sort is stable.
  const rows = groupSales(transactions, sale => writeCountry(getCountry(sale)))
    .sort((one, other) => other.downloads - one.downloads);
  const all = rows.reduce((sum, { downloads }) => sum + downloads, 0);
  return createTable({
    rows,
    columns: [
      { name: 'country', heading: t('salesDetail.country'), createContent: ({ label }) => label },
      {
        name: 'share',
        heading: t('salesDetailExtra.percentage'),
        look: 'has-meter',
        createContent({ downloads }) {
          // 3 of 8 downloads give 37.5. If no sale counts as a download the sum is 0, and dividing
          // by 1 instead gives 0 rather than NaN.
          const share = (downloads / (all || 1)) * 100;
          return createElement('span', {}, createMeter(share), formatPercent(share, 1));
        },
      },
      {
        name: 'downloads',
        heading: t('salesDetail.downloads'),
        isNumber: true,
        createContent: ({ downloads }) => countSales(downloads),
      },
      {
        name: 'earnings',
        heading: t('salesDetail.earnings'),
        isNumber: true,
        createContent: ({ earnings }) => formatMoney(earnings),
      },
    ],
  });
}

/**
 * Expects rows that have rightsUsage, as breakdownDetail has filtered them; the ! in the last
 * column depends on it.
 */
function createRightsTable(rows: SoldFileTransaction[]): HTMLElement {
  return createTable({
    rows,
    columns: [
      { name: 'date', heading: t('salesDetail.date'), createContent: ({ date }) => shortDate(date) },
      { name: 'agency', heading: t('salesDetail.agency'), createContent: ({ agencyId }) => createAgencyName(agencyId) },
      { name: 'rights', heading: t('salesDetail.rights'), look: 'is-text', createContent: ({ rightsUsage }) => rightsUsage! },
    ],
  });
}

function createTable<Row>(definition: Parameters<typeof drawTable<Row>>[1]): HTMLElement {
  const frame = createElement('div', { className: 'data-table-frame' });
  drawTable(frame, definition);
  return frame;
}

function createSection(headingKey: string, content: HTMLElement): HTMLElement {
  return createElement('section', { className: 'asset-section' }, createElement('h3', {}, t(headingKey)), content);
}
