import type { SoldFilesQuery, SoldFilesTab } from '../../../../../shared/soldFiles.ts';
import { getChoice } from '../../../controls/choice.ts';
import { getCustomRange } from '../../../controls/filters.ts';
import { getSearch } from '../../../controls/searchField.ts';
import { findElement, readValue } from '../../../elements.ts';

/** Users have these settings stored under the name `pallorin`: with another one, they would be forgotten. */
const STORAGE_KEY = 'pallorin:sales2-state';

/** The shown page; every new choice begins with the first. */
export const soldState = { page: 1 };

/** What the controls ask for. */
export function query(): SoldFilesQuery {
  const tab = getChoice<SoldFilesTab>(findElement('sales2-tabs'));
  const period = readValue<NonNullable<SoldFilesQuery['period']>>('sales2-period');
  return {
    tab,
    page: soldState.page,
    pageSize: Number(readValue('sales2-page-size')),
    period,
    customPeriod: period === 'custom' ? getCustomRange('sales2') : null,
    media: readValue('sales2-media'),
    agency: readValue('sales2-agency'),
    sort: tab === 'best' ? readValue('sales2-sort') : 'sale-date-desc',
    search: getSearch(findElement('sales2-search')),
  };
}

export function persist(): void {
  const { tab, search } = query();
  const values = ['period', 'from', 'to', 'media', 'agency', 'sort'].map(name => [name, readValue(`sales2-${name}`)]);
  const pageSize = readValue('sales2-page-size');
  localStorage.setItem(STORAGE_KEY, JSON.stringify({ tab, ...Object.fromEntries(values), pageSize, search }));
}

/** Every start begins with this month's newest sales; only the days of an own period are as they were left. */
export function restore(): void {
  const text = localStorage.getItem(STORAGE_KEY);
  try {
    const { from, to } = text === null ? {} : JSON.parse(text);
    for (const [name, day] of Object.entries({ from, to })) {
      if (day) findElement<HTMLInputElement>(`sales2-${name}`).value = String(day);
    }
  } catch (error) {
    console.warn('[sales2] Could not restore state:', error);
  }
}
