import type { PortfolioDistributions, PortfolioOverview } from '../../../../shared/portfolio.ts';
import { findElement, readValue, setDisabled } from '../../elements.ts';
import { formatDate } from '../../texts/formats.ts';
import { definePage, definePart } from '../definePage.ts';
import { drawNews } from '../drawNews.ts';
import { bindUniqueExport, renderAgencies } from './accounts.ts';
import { renderDistributions } from './composition.ts';
import { renderOverlap } from './overlap.ts';
import { bindPortfolioSearch } from './search.ts';
import { endWaiting, setStatus, startWaiting, tr } from './texts.ts';

type Agency = PortfolioDistributions['agency'];

let updatedAt: number | null = null;

const composition = definePart<PortfolioDistributions, Agency>({
  name: 'portfolio',
  area: 'portfolio-composition',
  readQuery: readAgency,
  load: agency => window.api.getPortfolioDistributions(agency),
  draw: answer => drawNews('portfolio-cards', answer, renderDistributions),
  showFailure: showLoadFailure,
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
      const overview = page.getData();
      if (overview) renderAgencies(overview.agencies);
    });
  },
  async load() {
    const [overview] = await Promise.all([window.api.getPortfolioOverview(), composition.refresh()]);
    updatedAt = Date.now();
    endWaiting('loading');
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
  showFailure: showLoadFailure,
});

function readAgency(): Agency {
  return readValue('portfolio-agency');
}

function showLoadFailure(): void {
  setStatus(tr('loadError'), 'error');
}
