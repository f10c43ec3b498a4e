/*
 * Puts the upload statistics page together: reads the filters of its four panels into one query,
 * loads one report for it and hands each panel its part. Filter changes lead to a new read, while
 * legends and size changes only redraw a part of the last answer. The state of the page, be it
 * failed, empty or filled, is settled after drawing in showState, which is also what a failed load
 * calls.
 */
import { formatUtcDate } from '../../../../shared/calendar.ts';
import type { UploadStatsQuery, UploadStatsReport } from '../../../../shared/uploadStats.ts';
import { offerAgencies } from '../../controls/agencyLists.ts';
import { bindChoice, getChoice } from '../../controls/choice.ts';
import { bindExports } from '../../controls/exportMenus.ts';
import { bindFilters, readDay } from '../../controls/filters.ts';
import { createFirstStep } from '../../controls/firstStep.ts';
import { showPageMessage } from '../../controls/pageMessage.ts';
import { findElement, readValue } from '../../elements.ts';
import { formatDate } from '../../texts/formats.ts';
import { definePage } from '../definePage.ts';
import { drawNews } from '../drawNews.ts';
import { renderCalendar } from './calendar.ts';
import { bindContentChart, renderContentChart } from './contentChart.ts';
import { exportUploadChart } from './exportChart.ts';
import { bindMainChart, renderKpis, renderMainChart } from './mainChart.ts';
import { renderPerformance } from './performance.ts';
import { tr } from './texts.ts';

/**
 * The names are parts of element ids: for main, both upload-main-filters and upload-main-agency
 * have to exist.
 */
const PANELS = ['main', 'calendar', 'content', 'performance'] as const;

const page = definePage<UploadStatsReport, UploadStatsQuery>({
  name: 'upload-stats',
  bind({ refresh, redrawPart, getAnswer }) {
    // Bound to the list itself, so the days are filled in before the change reaches the panel and
    // the query is read.
    findElement('upload-content-period').addEventListener('change', fillOwnPeriod);
    bindMainChart(redrawPart(({ main }) => renderMainChart(main)));
    bindContentChart(redrawPart(({ content }) => renderContentChart(content)));
    for (const panel of PANELS) bindFilters(findElement(`upload-${panel}-filters`), refresh);
    bindChoice(findElement('upload-content-metric'), refresh);
    for (const chart of ['main', 'content'] as const) {
      // The answer is asked for at the time of the export, not when the menu is bound.
      bindExports(findElement(`upload-${chart}-export`), async format => exportUploadChart(await getAnswer(), chart, format));
    }
  },
  // Covers all panels at once, so a change in one of them asks for the whole report again. A day
  // that can't be read is sent as an empty string.
  readQuery: () => ({
    period: readValue('upload-main-period'),
    agency: readValue('upload-main-agency'),
    calendarAgency: readValue('upload-calendar-agency'),
    calendarMode: readValue('upload-calendar-mode'),
    calendarYear: readValue('upload-calendar-year'),
    contentAgency: readValue('upload-content-agency'),
    contentMetric: getChoice(findElement('upload-content-metric')),
    contentPeriod: readValue('upload-content-period'),
    contentFrom: readDay(findElement('upload-content-from')) ?? '',
    contentTo: readDay(findElement('upload-content-to')) ?? '',
    granularity: readValue('upload-performance-period'),
    performanceAgency: readValue('upload-performance-agency'),
    performanceMedia: readValue('upload-performance-media'),
  }),
  load: query => window.api.getUploadStats(query),
  draw: render,
  // Called without an argument, so the charts aren't marked as empty and those of the last good
  // answer stay in view.
  showFailure: () => showState(),
});

function render({ agencies, generatedAt, main, calendar, content, performance }: UploadStatsReport): void {
  for (const panel of PANELS) offerAgencies(findElement(`upload-${panel}-agency`), agencies);
  drawNews('upload-main-chart', main, renderMainChart);
  drawNews('upload-main-kpis', main, renderKpis);
  drawNews('upload-calendar', calendar, renderCalendar);
  drawNews('upload-content-chart', content, renderContentChart);
  drawNews('upload-performance', performance, renderPerformance);
  findElement('upload-updated').textContent = `${tr('updated')} ${formatDate(generatedAt, 'dateTime')}`;
  // Filters can leave a part empty. The list of years is empty only without any upload at all.
  showState(calendar.years.length === 0);
}

function showState(isEmpty = false): void {
  // A failure takes precedence over emptiness; with neither, the text is empty.
  const hasFailed = page.hasFailed();
  const text = hasFailed ? tr('loadError') : isEmpty ? tr('noUploadDates') : '';
  showPageMessage(
    findElement('upload-page-empty'), text, hasFailed ? 'error' : 'info', ...(isEmpty ? createFirstStep() : []));
  findElement('upload-content-empty').hidden = !isEmpty;
  for (const chart of ['main', 'content']) {
    for (const part of ['chart', 'legend']) findElement(`upload-${chart}-${part}`).classList.toggle('is-empty', isEmpty);
  }
}

/** An own period begins as this year, which is that of UTC as in all charts; days that were chosen before stay. */
function fillOwnPeriod(): void {
  const from = findElement<HTMLInputElement>('upload-content-from');
  // The start day alone decides: once it is set, neither field is overwritten.
  if (readValue('upload-content-period') !== 'custom' || from.value !== '') return;
  const today = formatUtcDate(new Date());
  // On 2026-12-31 in UTC the period runs from 2026-01-01 to that day.
  from.value = `${today.slice(0, 4)}-01-01`;
  findElement<HTMLInputElement>('upload-content-to').value = today;
}
