import type { SoldFilesPage, SoldFilesQuery } from '../../../../../shared/soldFiles.ts';
import { bindChoice } from '../../../controls/choice.ts';
import { bindFilters } from '../../../controls/filters.ts';
import { bindPager } from '../../../controls/pager.ts';
import { bindSearch } from '../../../controls/searchField.ts';
import { findElement, scrollToElement } from '../../../elements.ts';
import { definePage } from '../../definePage.ts';
import { openDetail } from './file/index.ts';
import { countPages, render, renderFailure } from './list.ts';
import { persist, query, restore, soldState } from './state.ts';

const page = definePage<SoldFilesPage, SoldFilesQuery>({
  name: 'sales',
  area: 'sales2-panel',
  dataKey: 'sales:assets',
  bind() {
    restore();
    bindControls();
    syncUi();
  },
  readQuery: query,
  async load(asked) {
    const answer = await window.api.getSales2Assets(asked);
    persist();
    return answer;
  },
  draw(answer) {
    if (page.hasFailed()) return renderFailure();
    const pages = countPages(answer);
    if (soldState.page <= pages) return render(answer, openDetail);
    // The list has become shorter since the last read: a new month, for one, begins without sales.
    soldState.page = pages;
    void page.refresh();
  },
  showFailure() {
    soldState.page = 1;
    renderFailure();
  },
});

function bindControls(): void {
  bindChoice(findElement('sales2-tabs'), resetAndRefresh);
  for (const id of ['sales2-controls', 'sales2-page-size-field']) bindFilters(findElement(id), resetAndRefresh);
  bindSearch(findElement('sales2-search'), resetAndRefresh);
  bindPager(findElement('sales2-pagination'), async number => {
    soldState.page = number;
    await page.refresh();
    const panel = findElement('sales2-panel');
    if (panel.getBoundingClientRect().top < 0) scrollToElement(panel, 'start');
  });
}

function resetAndRefresh(): void {
  soldState.page = 1;
  syncUi();
  void page.refresh();
}

/** Sales always come from the newest on; files can be sorted. */
function syncUi(): void {
  findElement('sales2-sort-field').hidden = query().tab !== 'best';
}
