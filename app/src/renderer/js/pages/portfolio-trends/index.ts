/*
 * Shows how diversified and how steady the portfolio's earnings are over half-years. A change of
 * filter goes to refresh, while the history and the value choice redraw through redrawPart from a
 * report. Each report passes through load, which takes the scores from periods without earnings,
 * and then through render, which shares it out among the overview, history, vintage, cards and
 * decay. The page object is read by showState, so that function can run only after definePage has
 * returned.
 */
import type { PortfolioTrendsQuery, PortfolioTrendsReport } from '../../../../shared/portfolioTrends.ts';
import { offerAgencies } from '../../controls/agencyLists.ts';
import { bindChoice } from '../../controls/choice.ts';
import { bindExports } from '../../controls/exportMenus.ts';
import { bindFilters } from '../../controls/filters.ts';
import { createFirstStep } from '../../controls/firstStep.ts';
import { showPageMessage } from '../../controls/pageMessage.ts';
import { explain } from '../../controls/tips.ts';
import { findElement, readValue } from '../../elements.ts';
import { definePage } from '../definePage.ts';
import { drawNews } from '../drawNews.ts';
import { renderCards } from './cards.ts';
import { bindDecay, renderDecay } from './decay.ts';
import { exportPortfolioHealthChart } from './exportChart.ts';
import { createHelpButton, openAnalysisHelp } from './help.ts';
import { bindHistory, renderHistory } from './history.ts';
import { describeMomentum, renderOverview } from './overview.ts';
import { leaveUnrated } from './scores.ts';
import { tr } from './texts.ts';
import { renderVintage } from './vintage.ts';

const page = definePage<PortfolioTrendsReport, PortfolioTrendsQuery>({
  name: 'portfolio-trends',
  bind({ refresh, redrawPart, getData, getAnswer }) {
    bindFilters(findElement('portfolio-health-filters'), refresh);
    bindHistory(redrawPart(renderHistory));
    bindChoice(findElement('portfolio-health-value'), redrawPart(({ vintage }) => renderVintage(vintage)));
    // Handed over as a function, because no report exists yet while the page is being bound.
    bindDecay(() => getData()?.decay);

    const badge = findElement('portfolio-health-momentum');
    explain(badge, () => describeMomentum(getData()!.current));
    badge.addEventListener('click', () => openAnalysisHelp('portfolio-health'));
    for (const chart of ['vintage', 'decay'] as const) {
      // An export waits for getAnswer rather than taking what getData holds at the moment of the
      // click.
      bindExports(findElement(`portfolio-health-${chart}-export`), async format => (
        exportPortfolioHealthChart(await getAnswer(), chart, format)));
    }
  },
  readQuery: () => ({
    salesPeriod: readValue('portfolio-health-sales-period'),
    agency: readValue('portfolio-health-agency'),
    cohortGrouping: readValue('portfolio-health-cohort-group'),
  }),
  async load(query) {
    const report = await window.api.getPortfolioHealth(query);
    // Done here once, so that overview, cards and history agree: with totalEarnings of 0 their
    // scores are null, not 0.
    return { ...report, current: leaveUnrated(report.current), history: report.history.map(leaveUnrated) };
  },
  draw: render,
  showFailure: () => showState(),
});

function render({ agencies, current, history, vintage, decay }: PortfolioTrendsReport): void {
  offerAgencies(findElement('portfolio-health-agency'), agencies);
  renderOverview(current);
  drawNews('portfolio-health-history', { current, history }, renderHistory);
  drawNews('portfolio-health-vintage', vintage, renderVintage);
  drawNews('portfolio-health-cards', current, renderCards);
  drawNews('portfolio-health-decay', decay, renderDecay);
  findElement('portfolio-health-decay-help').replaceChildren(
    createHelpButton(() => tr('decayTitle'), 'decayCardHelp', 'decay'));
  // One half-year with earnings is enough: totals of 0, 0 and 5 are not empty, but an empty
  // history is.
  showState(!history.some(({ totalEarnings }) => totalEarnings > 0));
}

/**
 * A failure outranks emptiness in the message. It calls this without an argument, so no first step
 * is offered and the history loses its is-empty look.
 */
function showState(isEmpty = false): void {
  const hasFailed = page.hasFailed();
  const text = hasFailed ? tr('loadError') : isEmpty ? tr('noData') : '';
  showPageMessage(
    findElement('portfolio-health-empty'), text, hasFailed ? 'error' : 'info', ...(isEmpty ? createFirstStep() : []));
  findElement('portfolio-health-history').classList.toggle('is-empty', isEmpty);
}
