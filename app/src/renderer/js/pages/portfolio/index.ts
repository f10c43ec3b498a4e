import type { PortfolioDistributions, PortfolioOverview } from '../../../../shared/portfolio.ts';
import { findElement, readValue, setDisabled } from '../../elements.ts';
import { formatDate } from '../../texts/formats.ts';
import { definePage } from '../definePage.ts';
import { createReading } from '../reading.ts';
import { bindUniqueExport, renderAgencies } from './accounts.ts';
import { renderDistributions } from './composition.ts';
import { renderOverlap } from './overlap.ts';
import { bindPortfolioSearch } from './search.ts';
import { endWaiting, setStatus, startWaiting, tr } from './texts.ts';

type Agency = PortfolioDistributions['agency'];

/** The last answer to the filter, whether it came with the whole page or alone. */
let distributions: PortfolioDistributions | null = null;
let updatedAt: number | null = null;

const composition = createReading<PortfolioDistributions, Agency>({
  area: 'portfolio-composition',
  readQuery: readAgency,
  load: agency => window.api.getPortfolioDistributions(agency),
  draw: keepDistributions,
  showFailure: showLoadFailure,
});

definePage<PortfolioOverview>({
  name: 'portfolio',
  redrawOn: ['lang'],
  bind(page) {
    findElement('portfolio-refresh').addEventListener('click', () => void page.refresh());
    findElement('portfolio-agency').addEventListener('change', () => void composition.refresh());
    bindUniqueExport();
    bindPortfolioSearch();
  },
  async load() {
    const [overview, answer] = await Promise.all([
      window.api.getPortfolioOverview(), window.api.getPortfolioDistributions(readAgency()),
    ]);
    // Another choice has been made meanwhile, and is answered on its own.
    if (answer.agency === readAgency()) distributions = answer;
    updatedAt = Date.now();
    endWaiting('loading');
    return overview;
  },
  draw({ agencies, overlap }) {
    renderAgencies(agencies);
    renderOverlap(overlap);
    if (distributions) renderDistributions(distributions);
    // The list can have lost its agency while the page was out of sight.
    if (distributions?.agency !== readAgency() && !composition.isRunning()) void composition.refresh();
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

function keepDistributions(answer: PortfolioDistributions): void {
  distributions = answer;
  renderDistributions(answer);
}

function showLoadFailure(): void {
  setStatus(tr('loadError'), 'error');
}
