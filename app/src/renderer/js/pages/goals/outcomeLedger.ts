import { expectUploadsBy } from '../../../../shared/goalPace.ts';
import { type GoalMonth, type GoalsSummary, type GoalView, uploadCategories } from '../../../../shared/goals.ts';
import type { Fact } from '../../controls/facts.ts';
import { formatNumber, NO_VALUE } from '../../texts/formats.ts';
import type { Journey } from './journey.ts';
import {
  createPaceBadge, createShare, describeCurrent, describePlanMonths, describePortfolio, describeRange, type Ledger, limitShare,
  listVisible, PHASE_TEXTS, type RecordRow,
} from './ledger.ts';
import {
  countMonths, formatDifference, formatMix, formatTarget, formatted, metricLabel, perMonth, tr,
} from './texts.ts';

/** A target for the monthly earnings or downloads. */
export function describeOutcome(goal: GoalView, summary: GoalsSummary): Ledger {
  const { metric, history, progress, actual, months: length, projection } = goal;
  const { months, reference, requiredIncreasePercent, gapRemainingPercent } = history!;
  const target = goal.target ?? 0;
  const maximum = Math.max(target, 1, ...months.map(month => getValue(goal, month)));
  return {
    steps: [
      { label: tr('beforePlan'), value: [formatted(metric, reference)], note: [tr('threeMonthReference')] },
      describeCurrent(goal, tr('thisMonthInProgress'), () => ({
        help: tr('thisMonthHelp'),
        value: [formatted(metric, actual)],
        note: [createShare(progress), ` ${tr('ofMonthlyTarget')}`],
      })),
      {
        label: tr('yourTarget'),
        value: [formatTarget(metric, target)],
        note: [`${formatDifference(requiredIncreasePercent)} ${tr('vsReference')}`],
      },
    ],
    journey: describeJourney(goal, maximum),
    gained: gapRemainingPercent === null ? null : 100 - gapRemainingPercent,
    now: [describeLatest(goal), describeUploads(goal), describePlanMonths(goal)],
    record: {
      title: tr('pathToTarget'),
      note: tr('recordColumns'),
      measure: metricLabel(metric),
      rows: listVisible(months).map(month => describeMonth(goal, month, maximum, summary.asOf)),
    },
    outlook: [
      {
        label: tr('wherePlanLeads'),
        value: [projection ? perMonth(formatted(metric, projection.monthly)) : NO_VALUE],
        note: [countMonths('projectedAtEnd', length)],
      },
      describeRange(goal),
      describePortfolio(goal),
    ],
  };
}

/** What the latest complete month would have brought if the target came nearer by the same amount every month. */
function getSteadyPace({ target, months: length, history }: GoalView): number | null {
  const { months, latestCompleted, reference } = history!;
  if (!latestCompleted) return null;
  const planMonth = Math.max(1, months.findIndex(({ key }) => key === latestCompleted.key) - 2);
  return reference + ((target ?? 0) - reference) * Math.min(1, planMonth / length);
}

function getValue({ metric }: GoalView, month: GoalMonth): number {
  return (month.phase === 'future' ? month.forecast : month[metric]) ?? 0;
}

function describeJourney(goal: GoalView, maximum: number): Journey {
  const { metric, history } = goal;
  const target = goal.target ?? 0;
  return {
    months: history!.months.map(month => {
      const isPartial = month.phase === 'current' || month.phase === 'partial';
      const value = getValue(goal, month);
      return {
        key: month.key,
        value,
        text: month.phase === 'future' && month.forecast === null ? tr('notEnoughData') : formatted(metric, value),
        phase: tr(isPartial ? 'partialMonth' : month.phase === 'future' ? 'forecast' : PHASE_TEXTS[month.phase]),
        look: month.phase === 'future' ? 'forecast' : month.phase,
        isPartial,
      };
    }),
    level: target,
    levelText: `${formatTarget(metric, target)} ${tr('yourTarget')}`,
    maximum,
    leastHeight: 0,
    description: tr('monthlyChartDescription'),
    legend: {
      reference: tr('beforeGoal'), complete: tr('completed'), current: tr('inProgress'), forecast: tr('forecast'),
      level: tr('yourTarget'),
    },
  };
}

function describeLatest(goal: GoalView): Fact {
  const { metric, history } = goal;
  const label = tr('lastCompletedMonth');
  const latest = history!.latestCompleted?.[metric] ?? null;
  const steady = getSteadyPace(goal);
  if (latest === null || steady === null) return { label, value: [NO_VALUE], note: [tr('noCompletedMonths')] };
  return {
    label,
    value: [formatted(metric, latest), ' ', createPaceBadge(toCents(latest) >= toCents(steady))],
    note: [`${formatDifference(history!.differencePercent)} ${tr('vsReference')} · `
      + tr('neededByNow', { value: formatted(metric, steady) })],
  };
}

/** A sum of amounts can miss the target that it has reached by less than anyone was paid. */
function toCents(value: number): number {
  return Math.round(value * 100);
}

function describeUploads(goal: GoalView): Fact {
  const { uploadsPerMonth, uploadsByType } = goal;
  return describeCurrent(goal, tr('uploadsThisMonth'), current => {
    const uploads = formatNumber(current.uploads);
    return {
      value: [uploadsPerMonth > 0 ? `${uploads} / ${formatNumber(uploadsPerMonth)}` : uploads],
      note: [uploadsPerMonth > 0 ? formatMix(uploadsByType) : tr('noUploadPace')],
    };
  });
}

function describeMonth(goal: GoalView, month: GoalMonth, maximum: number, asOf: string): RecordRow {
  const { metric, uploadsPerMonth } = goal;
  const { phase, uploads, uploadMet } = month;
  const result = month[metric];
  const row = {
    month,
    phase: tr(PHASE_TEXTS[phase]),
    isHighlighted: phase === 'current',
    share: limitShare(((result ?? 0) / maximum) * 100),
    result: result === null ? NO_VALUE : formatted(metric, result),
    barLook: phase === 'future' ? 'forecast' : phase,
    categories: uploadCategories,
  };
  if (uploads === null) return { ...row, planned: NO_VALUE, state: '', stateLook: '' };
  // Without a planned pace there is nothing to compare the uploads with.
  if (uploadsPerMonth === 0) return { ...row, planned: formatNumber(uploads), state: '', stateLook: '' };
  const isOnTrack = uploadMet ?? uploads >= expectUploadsBy(asOf, uploadsPerMonth);
  return {
    ...row,
    planned: `${formatNumber(uploads)} / ${formatNumber(uploadsPerMonth)}`,
    state: tr(uploadMet === null ? 'pending' : uploadMet ? 'metOne' : 'missedOne'),
    stateLook: isOnTrack ? 'met' : 'missed',
  };
}
