/*
 * Runs the portfolio's search and shows its answer as a table with a pager, or a prompt in its
 * place. Form, filters and pager all go through one function, which reads the fields, stores the
 * query and then has the results part load and draw it. The stored query is shared state: it must
 * be set before the refresh, since the part reads it from there, and drawing checks it again
 * because it can be emptied meanwhile.
 */
import { AGENCY_ORDER } from '../../../../shared/agencies.ts';
import type { PortfolioSearchItem, PortfolioSearchPage, PortfolioSearchQuery } from '../../../../shared/portfolio.ts';
import { bindFilters } from '../../controls/filters.ts';
import { bindPager, showPager } from '../../controls/pager.ts';
import { createPicture } from '../../controls/picture.ts';
import { type Column, drawTable } from '../../controls/table.ts';
import { createButton, createElement, createSwatch, findElement, readValue, scrollToElement } from '../../elements.ts';
import { showText } from '../../shell/translations.ts';
import { getAgencyName } from '../../texts/agencyNames.ts';
import { formatDate, NO_VALUE } from '../../texts/formats.ts';
import { writeCount } from '../../texts/plurals.ts';
import { definePart } from '../definePage.ts';
import { openAssetDetail } from './detail.ts';
import { endStatus, number, openExternal, setStatus, startWaiting, tr, writeLabel } from './texts.ts';

/** How many letters at the end of a file name are always shown: a number and the kind of file, as in "0123.jpeg". */
const ENDING = 9;

/** What was searched for last; null after an empty search. */
let asked: PortfolioSearchQuery | null = null;

const results = definePart<PortfolioSearchPage, PortfolioSearchQuery>({
  name: 'portfolio',
  area: 'portfolio-results',
  // Hands over the query as it was stored, not the fields as they are now, so typing alone changes
  // nothing.
  readQuery: () => asked,
  async load(query) {
    const page = await window.api.searchPortfolioAssets(query);
    endStatus('searching');
    return page;
  },
  // Only the start is handled here: a load that succeeds ends the message itself, and a failure
  // puts its error in the same line.
  showLoading: loading => { if (loading) startWaiting('searching'); },
  draw: renderSearch,
  showFailure: () => setStatus(tr('searchError'), 'error'),
});

export function bindPortfolioSearch(): void {
  findElement('portfolio-search-form').addEventListener('submit', event => {
    // Without this the browser would submit the form itself and leave the page.
    event.preventDefault();
    void runSearch();
  });
  // Filters narrow a search that was made; before the first one, or after an empty one, changing
  // them starts none.
  bindFilters(findElement('portfolio-search-filters'), () => { if (asked) void runSearch(); });
  bindPager(findElement('portfolio-pager'), async page => {
    await runSearch(page);
    const panel = findElement('portfolio-search');
    // Scrolls only when the panel's top has left the window upwards, and after the new page is
    // there, so the reader begins at its first row.
    if (panel.getBoundingClientRect().top < 0) scrollToElement(panel, 'start');
  });
}

/**
 * A search from the form or a filter begins at page 1; the pager passes the page it wants.
 */
async function runSearch(page = 1): Promise<void> {
  const query = readValue('portfolio-query').trim();
  // Spaces alone count as empty. That stores null and asks for nothing, and the prompt takes the
  // place of older results.
  asked = query === '' ? null : {
    query,
    agency: readValue('portfolio-search-agency'),
    media: readValue('portfolio-media'),
    page,
  };
  if (asked) await results.refresh();
  else showPrompt('searchPrompt');
}

function renderSearch({ items, total, page, pageSize }: PortfolioSearchPage): void {
  // The search was emptied while the answer was on its way.
  if (!asked) return;
  // Comes before the count of pages, which is at least 1 and so could not tell that nothing was
  // found.
  if (total === 0) {
    showPrompt('noSearchResults');
    return;
  }
  // Rounded up, so a last page that is partly filled counts: 41 results at 20 a page make 3 pages.
  const pages = Math.max(1, Math.ceil(total / pageSize));
  // When page 5 was asked for and the new text has only 3 pages, page 3 is loaded and this answer
  // is not drawn.
  if (page > pages) {
    // The pager asks with the text that is typed by now, whose results can have fewer pages.
    void runSearch(pages);
    return;
  }
  // Undoes the prompt of an earlier empty answer, which had hidden the results.
  showPrompt(null);
  drawTable(findElement('portfolio-found'), { columns: createColumns(), rows: items, onOpen: openAssetDetail });
  findElement('portfolio-count').textContent = writeCount('portfolio.resultCount', total);
  showPager(findElement('portfolio-pager'), {
    page, pages, label: tr('pageOfResults', { page: number(page), pages: number(pages) }),
  });
}

/** Shows a text in the place of the results; null shows these. */
function showPrompt(key: string | null): void {
  const prompt = findElement('portfolio-prompt');
  prompt.hidden = key === null;
  // The reverse of the line above, so either the prompt or the results are visible, not both.
  findElement('portfolio-results').hidden = key !== null;
  if (key !== null) showText(prompt, `portfolio.${key}`);
}

/**
 * Built anew at each draw, so the headings are translated at that time.
 */
function createColumns(): Column<PortfolioSearchItem>[] {
  return [
    { name: 'asset', heading: tr('asset'), createContent: createAsset },
    {
      name: 'filename',
      heading: tr('originalFilename'),
      look: 'found-name',
      createContent: createFilename,
    },
    { name: 'agencies', heading: tr('availableAt'), createContent: createAgencies },
    { name: 'uploaded', heading: tr('uploaded'), createContent: ({ uploadDate }) => formatDate(uploadDate) },
    { name: 'metadata', heading: tr('metadata'), look: 'found-metadata', createContent: describeMetadata },
    { name: 'actions', heading: tr('actions'), createContent: createOpener },
  ];
}

function createAsset({ title, mediaType, thumbnailUrl }: PortfolioSearchItem): HTMLElement {
  const sign = mediaType.toLowerCase().includes('video') ? '▶' : '◆';
  return createElement('div', { className: 'found-asset' },
    createPicture(thumbnailUrl, sign),
    createElement('strong', { title }, title), createElement('small', {}, writeLabel(mediaType)));
}

/** A name without room is shortened in its middle: most names end with the number that tells them apart. */
function createFilename({ originalFilename }: PortfolioSearchItem): HTMLElement {
  const name = originalFilename || NO_VALUE;
  // "beach_holiday_0123.jpeg" becomes "beach_holiday_" and "0123.jpeg". A name of nine characters
  // or fewer goes wholly into the second part and leaves the first empty. The title holds the full
  // name in either case.
  return createElement('span', { title: name }, createElement('b', {}, name.slice(0, -ENDING)), name.slice(-ENDING));
}

/** Each agency keeps its place, so that a gap shows where the file is missing. */
function createAgencies({ agencies }: PortfolioSearchItem): HTMLElement {
  return createElement('div', { className: 'found-agencies' }, ...AGENCY_ORDER.map(id => {
    const listed = agencies.find(agency => agency.id === id);
    // The empty element holds the place; leaving it out would move the later agencies forward.
    if (!listed) return createElement('span');
    const listing = createElement('span', {},
      createSwatch(), createElement('b', {}, getAgencyName(id)), ` · ${listed.assetId || NO_VALUE}`);
    listing.dataset.agency = id;
    return listing;
  }));
}

function describeMetadata({ missingMetadata: missing }: PortfolioSearchItem): HTMLElement {
  return missing.length > 0
    ? createElement('span', { className: 'is-missing' }, tr('missingFields', { fields: missing.map(writeLabel).join(', ') }))
    : createElement('span', {}, tr('complete'));
}

function createOpener({ agencies }: PortfolioSearchItem): HTMLElement {
  // The first listing that has a public address wins, in the order the item gives them; listings
  // without one are passed over.
  const address = agencies.find(({ publicUrl }) => publicUrl)?.publicUrl;
  const label = address ? tr('openAsset') : NO_VALUE;
  const button = createButton('button--ghost button--small', () => void openExternal(address!), label);
  // A disabled button sends no clicks, so the handler above does not run without an address.
  button.disabled = !address;
  return button;
}
