import type { GoalMonth, GoalsSummary, GoalView, UploadCategory, UploadMix } from '../../../../shared/goals.ts';
import { createMeter } from '../../charts/lengths.ts';
import type { Fact } from '../../controls/facts.ts';
import { type Column, drawTable } from '../../controls/table.ts';
import { explain } from '../../controls/tips.ts';
import { createElement, createSwatch, findElement } from '../../elements.ts';
import { getAgencyName } from '../../texts/agencyNames.ts';
import { formatDate, formatNumber, formatPercent, NO_VALUE } from '../../texts/formats.ts';
import { keyFor } from '../../texts/plurals.ts';
import type { Journey } from './journey.ts';
import { countFiles, formatted, money, tr } from './texts.ts';

/** What the page says of a monthly goal: both kinds have the same frame. */
export interface Ledger {
  steps: Fact[];
  journey: Journey;
  /** How much of the required increase is achieved, in percent. */
  gained: number | null;
  now: Fact[];
  record: PlanRecord;
  outlook: Fact[];
}

interface PlanRecord {
  title: string;
  note: string;
  /** The heading of the results. */
  measure: string;
  rows: RecordRow[];
}

export interface RecordRow {
  month: GoalMonth;
  phase: string;
  isHighlighted: boolean;
  /** The length of the bar, in percent. */
  share: number;
  result: string;
  /** The uploads of the plan, and a word that says how they stand. */
  planned: string;
  state: string;
  /** The classes that give bar and word their colours. */
  barLook: string;
  stateLook: string;
  /** What the uploads are made of. */
  categories: readonly UploadCategory[];
}

const LEAST_SHARE = 5;

/** What a month is called, as text keys. */
export const PHASE_TEXTS: Record<GoalMonth['phase'], string> = {
  reference: 'beforeGoal', complete: 'completed', partial: 'partialStart', current: 'inProgress', future: 'upcoming',
};

/** The months up to the next one: later ones have nothing to tell yet. */
export function listVisible(months: readonly GoalMonth[]): GoalMonth[] {
  const next = months.findIndex(({ phase }) => phase === 'future');
  return months.slice(0, next === -1 ? undefined : next + 1);
}

export function limitShare(share: number): number {
  return Math.min(100, Math.max(LEAST_SHARE, share || 0));
}

/** A share of the way, coloured from the danger colour at none to the success colour at all of it. */
export function createShare(percent: number): HTMLElement {
  const share = Math.min(Math.max(percent, 0), 100);
  return createElement('b', { className: `reached reached-${Math.round(share / 10) * 10}` }, formatPercent(share));
}

export function createPaceBadge(isOnTrack: boolean): HTMLElement {
  return createElement('span', { className: `badge badge--${isOnTrack ? 'success' : 'danger'}` },
    tr(isOnTrack ? 'onTrack' : 'behindPace'));
}

/** What the running month has brought. Once the plan is over, no month counts for it any longer. */
export function describeCurrent(
  { history }: GoalView, label: string, describe: (current: GoalMonth) => Omit<Fact, 'label'>,
): Fact {
  const current = history!.months.find(({ phase }) => phase === 'current');
  return { label, ...(current ? describe(current) : { value: [NO_VALUE], note: [tr('noCurrentPlanMonth')] }) };
}

export function describePlanMonths({ uploadsPerMonth, history }: GoalView): Fact {
  const label = tr('completedPlanMonths');
  // Nothing can be met or missed without a pace.
  if (uploadsPerMonth === 0) return { label, value: [NO_VALUE], note: [tr('noUploadPace')] };
  const { completedMonths, uploadsMetMonths } = history!;
  const missed = Math.max(0, completedMonths - uploadsMetMonths);
  return {
    label,
    value: [([['met', uploadsMetMonths], ['missed', missed]] as const)
      .map(([key, months]) => `${formatNumber(months)} ${tr(keyFor(key, months))}`).join(' · ')],
    note: [tr('monthlyUploadPace')],
  };
}

export function describePortfolio({ planPortfolioFiles }: GoalView): Fact {
  const value = [countFiles(planPortfolioFiles)];
  return { label: tr('estimatedPortfolio'), value, note: [tr('afterPlannedUploads')] };
}

/** What the planned uploads may add, in what the goal measures. */
export function describeRange({ metric, uploadsPerMonth, projection }: GoalView): Fact {
  const label = tr(metric === 'downloads' ? 'additionalDownloadsRange' : 'additionalEarningsRange');
  if (uploadsPerMonth === 0) return { label, value: [NO_VALUE], note: [tr('noUploadPace')] };
  const range = projection
    && [projection.additionalLow, projection.additionalHigh].map(value => formatted(metric, value));
  return { label, value: [range?.join('–') ?? NO_VALUE], note: [tr('estimateCaution')] };
}

export function drawRecord({ title, note, measure, rows }: PlanRecord): void {
  findElement('goals-record-title').textContent = title;
  findElement('goals-record-note').textContent = note;
  const columns: Column<RecordRow>[] = [
    { name: 'month', heading: tr('month'), createContent: createMonth },
    { name: 'share', heading: '', createContent: ({ share, barLook }) => (
      createElement('span', { className: `goals-share ${barLook}` }, createMeter(share))) },
    { name: 'result', heading: measure, isNumber: true, look: 'is-sum', createContent: ({ result }) => result },
    { name: 'planned', heading: tr('uploadGoal'), createContent: createPlanned },
    { name: 'earned', heading: tr('actualAdditionalMonthlyEarnings'), isNumber: true, createContent: writeEarned },
  ];
  drawTable(findElement('goals-record'), { columns, rows });
}

function createMonth({ month, phase, isHighlighted }: RecordRow): HTMLElement {
  return createElement('span', { className: `goals-month${isHighlighted ? ' is-current' : ''}` },
    formatDate(month.key, 'month'), ' ', createElement('small', {}, phase));
}

function writeEarned({ month: { phase, uploadEarnings } }: RecordRow): string {
  return phase === 'reference' || uploadEarnings === null ? NO_VALUE : money(uploadEarnings);
}

function createPlanned({ month, planned, state, stateLook, categories }: RecordRow): HTMLElement {
  const cell = createElement('span', { className: 'goals-planned' },
    planned, ...(state ? [' · ', createElement('span', { className: stateLook }, state)] : []));
  const { uploadsByType } = month;
  if (uploadsByType) {
    cell.tabIndex = 0;
    explain(cell, () => describeUploads(month, uploadsByType, categories));
  }
  return cell;
}

function describeUploads({ key }: GoalMonth, uploads: UploadMix, categories: readonly UploadCategory[]) {
  return {
    title: formatDate(key, 'month'),
    lines: categories.map(category => ({ label: tr(category), value: formatNumber(uploads[category]) })),
  };
}

export function drawCoverage({ agencyCoverage: { agencies, fullyCovered, plannedToDate } }: GoalView): void {
  const total = formatNumber(plannedToDate);
  // Without a pace there is nothing that the new files are a part of.
  const write = (files: number) => (plannedToDate > 0 ? `${formatNumber(files)} / ${total}` : formatNumber(files));
  const list = createElement('ul', {}, ...agencies.map(({ agencyId, files }) => {
    const entry = createElement('li', {},
      createSwatch(),
      createElement('span', {}, getAgencyName(agencyId)),
      createElement('b', {}, write(files)),
      ...(plannedToDate > 0 ? [createMeter((files / plannedToDate) * 100, { isThin: true })] : []));
    entry.dataset.agency = agencyId;
    return entry;
  }));
  const late = agencies.filter(({ lateFiles }) => lateFiles > 0);
  findElement('goals-coverage').replaceChildren(
    createElement('h3', {}, tr('agencyCoverage')),
    createElement('p', {}, tr(plannedToDate > 0 ? 'fullyCovered' : 'coveredEverywhere', {
      count: formatNumber(fullyCovered), total,
    })),
    agencies.length > 0 ? list : createElement('p', { className: 'not-available' }, tr('noAgencyCoverage')),
    createElement('p', { className: 'field-help' }, tr('agencyCoverageHelp')),
    ...(late.length > 0 ? [createLateNote(late)] : []));
}

function createLateNote(late: GoalView['agencyCoverage']['agencies']): HTMLElement {
  const details = late.map(({ agencyId, files, lateFiles }) => tr('coverageLateDetail', {
    agency: getAgencyName(agencyId),
    late: formatNumber(lateFiles),
    files: formatNumber(files),
  }));
  return createElement('p', { className: 'notice', role: 'note' },
    createElement('strong', {}, tr('coverageLateTitle')), ` ${[tr('coverageLateText'), ...details].join(' ')}`);
}

export function drawMethod({ estimateAvailable }: GoalsSummary, isMonthly: boolean): void {
  findElement('goals-method-title').textContent = tr(isMonthly ? 'howEstimated' : 'estimateTitle');
  findElement('goals-method').textContent = tr(estimateAvailable ? 'estimateMethod' : 'insufficientData');
}
