/*
 * Sets up the portfolio page as two pieces that load on their own: the overview with its agencies
 * and overlap, and the composition, which depends on the chosen agency. Loading the page refreshes
 * the composition too, while a change of agency reloads the composition alone. Both report through
 * one status line, so a load ends its own message by key.
 */
import type { PortfolioDistributions, PortfolioOverview } from '../../../../shared/portfolio.ts';
import { findElement, readValue, setDisabled } from '../../elements.ts';
import { formatDate } from '../../texts/formats.ts';
import { definePage, definePart } from '../definePage.ts';
import { drawNews } from '../drawNews.ts';
import { bindUniqueExport, renderAgencies } from './accounts.ts';
import { renderDistributions } from './composition.ts';
import { renderOverlap } from './overlap.ts';
import { bindPortfolioSearch } from './search.ts';
import { endStatus, setStatus, startWaiting, tr } from './texts.ts';

type Agency = PortfolioDistributions['agency'];

let updatedAt: number | null = null;

const composition = definePart<PortfolioDistributions, Agency>({
  name: 'portfolio',
  area: 'portfolio-composition',
  readQuery: readAgency,
  async load(agency) {
    const distributions = await window.api.getPortfolioDistributions(agency);
    endStatus('composition');
    return distributions;
  },
  draw: answer => drawNews('portfolio-cards', answer, renderDistributions),
  // Marked as being about the composition, so the next composition that loads takes this error
  // away.
  showFailure: () => setStatus(tr('loadError'), 'error', 'composition'),
});

definePage<PortfolioOverview>({
  name: 'portfolio',
  bind(page) {
    findElement('portfolio-refresh').addEventListener('click', () => void page.refresh());
    findElement('portfolio-agency').addEventListener('change', () => void composition.refresh());
    bindUniqueExport();
    bindPortfolioSearch();
    // The accounts are those that the shell knows to be signed in.
    window.addEventListener('app:agency-state-changed', () => {
      // Before the first overview has arrived there is nothing to redraw; its own draw will show
      // the agencies.
      const overview = page.getData();
      if (overview) renderAgencies(overview.agencies);
    });
  },
  async load() {
    // Both requests run side by side. The composition draws its own answer, so its result is
    // dropped here.
    const [overview] = await Promise.all([window.api.getPortfolioOverview(), composition.refresh()]);
    updatedAt = Date.now();
    // Clears the waiting text only while that still stands; a composition error that has replaced
    // it stays.
    endStatus('loading');
    return overview;
  },
  draw({ agencies, overlap }) {
    renderAgencies(agencies);
    drawNews('portfolio-sharing', overlap, renderOverlap);
    findElement('portfolio-updated').textContent = `${tr('updated')} ${formatDate(updatedAt, 'dateTime')}`;
  },
  showLoading(loading) {
    setDisabled(findElement<HTMLButtonElement>('portfolio-refresh'), loading);
    if (loading) startWaiting('loading');
  },
  showFailure: () => setStatus(tr('loadError'), 'error'),
});

function readAgency(): Agency {
  return readValue('portfolio-agency');
}
