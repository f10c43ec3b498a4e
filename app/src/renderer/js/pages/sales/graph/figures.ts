import type { AgencyId } from '../../../../../shared/agencies.ts';
import type { SalesKpis } from '../../../../../shared/sales.ts';
import { findElement } from '../../../elements.ts';
import { NO_VALUE, formatChange, formatMoney, formatNumber } from '../../../texts/formats.ts';
import { metricValue } from '../labels.ts';
import { type GraphAnswer, getSeries, getVisibleSeries } from './answer.ts';
import { getTrend } from './pointTip.ts';
import type { GraphMode } from './state.ts';

const NOTHING_SOLD: SalesKpis = { earnings: 0, downloads: 0, rpd: 0, rpi: 0, sellingAssets: 0 };

interface Question {
  answer: GraphAnswer;
  agencies: AgencyId[];
  /** Absent while they are being read, null when that failed. */
  kpis?: SalesKpis | null;
}

/** The last question of the cards, while the legend shows only some agencies. Answers to older ones are dropped. */
let asked: Question | null = null;
let reading = Promise.resolve();

/** The cards below the graph. Without an answer they say that nothing is known. */
export function renderFigures(answer: GraphAnswer | null, mode: GraphMode): void {
  findElement('sales-overview-summary').hidden = mode !== 'overview';
  findElement('sales-comparison-summary').hidden = mode !== 'compare';
  if (mode === 'overview') renderVisibleKpis(answer);
  if (mode === 'compare') renderComparisonSummary(answer);
}

/** Ends when the cards show the figures of what the legend shows. */
export function settleFigures(): Promise<void> {
  return reading;
}

/** The figures of the agencies that the legend shows. Those of some of them have to be asked for. */
function renderVisibleKpis(answer: GraphAnswer | null): void {
  const agencies = answer ? getVisibleSeries(answer).map(({ id }) => id as AgencyId) : [];
  if (answer && agencies.length > 0 && agencies.length < getSeries(answer).length) {
    const isAsked = asked?.answer === answer && asked.agencies.join() === agencies.join();
    if (!isAsked) reading = askForKpis({ answer, agencies });
    else if (asked!.kpis !== undefined) renderKpis(asked!.kpis);
    return;
  }
  asked = null;
  const isAllHidden = answer !== null && agencies.length === 0 && getSeries(answer).length > 0;
  renderKpis(isAllHidden ? NOTHING_SOLD : answer && answer.data.kpis);
}

async function askForKpis(question: Question): Promise<void> {
  const { answer: { filters }, agencies } = question;
  asked = question;
  findElement('sales-overview-summary').ariaBusy = 'true';
  try {
    question.kpis = (await window.api.getSalesAnalytics({ ...filters, agencies })).kpis;
  } catch (error) {
    question.kpis = null;
    console.error('Sales KPIs for the visible agencies could not be loaded:', error);
  }
  if (asked === question) renderKpis(question.kpis);
}

function renderKpis(kpis: SalesKpis | null): void {
  const values = {
    'earnings': formatMoney(kpis?.earnings),
    'downloads': formatNumber(kpis?.downloads),
    'rpd': formatMoney(kpis?.rpd),
    'rpi': formatMoney(kpis?.rpi),
    'selling-assets': formatNumber(kpis?.sellingAssets),
  };
  for (const [name, value] of Object.entries(values)) findElement(`sales-kpi-${name}`).textContent = value;
  findElement('sales-overview-summary').ariaBusy = null;
}

function renderComparisonSummary(answer: GraphAnswer | null): void {
  const summary = answer?.data.comparison?.summary;
  const metric = answer?.filters.primaryMetric ?? 'earnings';
  const write = (value: number | undefined) => (value === undefined ? NO_VALUE : metricValue(metric, value));
  findElement('sales-compare-a-value').textContent = write(summary?.periodA);
  findElement('sales-compare-b-value').textContent = write(summary?.periodB);
  findElement('sales-compare-difference').textContent = write(summary?.difference);
  const change = findElement('sales-compare-change');
  change.textContent = formatChange(summary?.changePercent);
  change.className = `kpi-value data-area ${getTrend(summary?.changePercent ?? null)}`;
}
