import type { SoldFileItem, SoldFilesPage } from '../../../../../shared/soldFiles.ts';
import { createFirstStep } from '../../../controls/firstStep.ts';
import { showPager } from '../../../controls/pager.ts';
import { findElement } from '../../../elements.ts';
import { t } from '../../../shell/translations.ts';
import { formatMoney, formatNumber, NO_VALUE } from '../../../texts/formats.ts';
import { drawNews } from '../../drawNews.ts';
import { card } from './cards.ts';

export function render(answer: SoldFilesPage, onOpen: (item: SoldFileItem) => void): void {
  const { items, summary, page } = answer;
  showSummary(formatMoney(summary.earnings), formatNumber(summary.downloads), formatMoney(summary.rpd));
  if (items.length === 0) showMessage(t('sales.noSoldAssets'), createFirstStep());
  else showMessage('');
  showPages(page, countPages(answer));
  drawNews('sales2-grid', items, () => {
    const grid = findElement('sales2-grid');
    grid.classList.toggle('sold-grid--latest', items.some(({ saleId }) => saleId !== undefined));
    grid.replaceChildren(...items.map(item => card(item, onOpen)));
  });
}

/** A list that could not be read has no figures: zeros would pass for real ones. */
export function renderFailure(): void {
  showSummary(NO_VALUE, NO_VALUE, NO_VALUE);
  showMessage(t('sales.soldAssetsLoadError'));
  showPages(1, 1);
}

export function countPages({ total, pageSize }: SoldFilesPage): number {
  return Math.max(Math.ceil(total / pageSize), 1);
}

function showSummary(earnings: string, downloads: string, rpd: string): void {
  for (const [name, text] of Object.entries({ earnings, downloads, rpd })) {
    findElement(`sales2-summary-${name}`).textContent = text;
  }
}

function showMessage(text: string, step: HTMLElement[] = []): void {
  const line = findElement('sales2-empty');
  line.replaceChildren(text, ...step);
  line.hidden = text === '';
  findElement('sales2-grid').hidden = text !== '';
}

function showPages(page: number, pages: number): void {
  const label = t('sales.pageOf', { current: formatNumber(page), total: formatNumber(pages) });
  showPager(findElement('sales2-pagination'), { page, pages, label });
}
