import { type LegendEntry, drawLegend } from '../../../charts/legend.ts';
import { findElement } from '../../../elements.ts';
import { t } from '../../../shell/translations.ts';
import { metricLabel } from '../labels.ts';
import { type GraphAnswer, canHideSeries, getSeries, readLook } from './answer.ts';
import { graphState } from './state.ts';

/** The names of the series. In the overview of all agencies each hides and shows its own. */
export function renderChartLegend(answer: GraphAnswer, toggle: (id: string) => void): void {
  const legend = findElement('sales-chart-legend');
  const entries = getLegendEntries(answer);
  // An agency that is switched off keeps its button, also where it is the only one.
  const hasChoice = entries.length > 1 || entries.some(({ isHidden }) => isHidden);
  drawLegend(legend, entries, canHideSeries(answer) && hasChoice ? toggle : undefined);
  legend.hidden = false;
}

/** With a second metric the graph has one series, and what needs names are the metrics. */
function getLegendEntries(answer: GraphAnswer): LegendEntry[] {
  const { primaryMetric, secondaryMetric } = readLook(answer);
  if (secondaryMetric !== 'none') {
    const secondName = `${metricLabel(secondaryMetric)} (${t('sales.rightAxis')})`;
    return [
      { id: 'primary', name: metricLabel(primaryMetric), colour: 'sales-series-0' },
      { id: 'secondary', name: secondName, colour: 'sales-series-1 is-dashed' },
    ];
  }
  return getSeries(answer).map(({ id, name, colour }) => {
    const isHidden = canHideSeries(answer) && graphState.hiddenAgencies.has(id);
    const label = t(isHidden ? 'sales.showSeries' : 'sales.hideSeries', { series: name });
    return { id, name, colour, isHidden, label };
  });
}
