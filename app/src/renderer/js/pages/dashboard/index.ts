import { showMessage } from '../../shell/toasts.ts';
import { describeFailure } from '../../shell/trouble.ts';
import { definePage } from '../definePage.ts';
import { bindAgencies, renderAgencies, renderAges } from './agencyCards.ts';
import { goalCard } from './goalCard.ts';
import { renderDate, renderHero, startHeroSloganRotation } from './hero.ts';
import { bindKpis, renderKpis } from './kpis.ts';
import { renderSales } from './latestSales.ts';
import { dashboardState } from './state.ts';
import { bindTrend, resetTrend } from './trend.ts';

const page = definePage({
  name: 'dashboard',
  bind() {
    renderDate();
    startHeroSloganRotation();
    bindKpis();
    bindTrend();
    bindAgencies();
    window.addEventListener('app:agency-state-changed', handleAgencyStateChanged);
    window.addEventListener('app:agency-batch-state-changed', renderAgencies);
    setInterval(renderAges, 60_000);
    window.addEventListener('app:goals-dashboard-changed', goalCard.refresh);
  },
  load() {
    void goalCard.refresh();
    return window.api.getDashboardData();
  },
  draw(data) {
    dashboardState.data = data;
    renderHero();
    renderKpis(data);
    resetTrend();
    renderSales();
    renderAgencies();
  },
  showFailure: error => showMessage(describeFailure(error), 'error'),
});

/** Shows at once what the shell knows of an agency; what a refresh or a login has brought into sight is read after it. */
function handleAgencyStateChanged({ detail: { agencyId, phase, state } }: WindowEventMap['app:agency-state-changed']): void {
  const agency = dashboardState.data?.agencies.find(({ id }) => id === agencyId);
  if (agency) Object.assign(agency, state);
  renderAgencies();
  if (phase === 'finished' || phase === 'updated') void page.refresh();
}
