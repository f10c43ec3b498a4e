/*
 * Turns a goal of monthly uploads into the texts, chart and record that a Ledger holds.
 * describeUploadPlan is the one entry: it reads the goal's history and hands the pieces to the
 * helpers below it. The summary's asOf date travels along to wherever a running month has to be
 * judged, so the badge, the chart and the record rate uploads against the same day. Nothing is
 * stored between calls; the goal is only read.
 */
import { getStartDay } from '../../../../shared/goalPace.ts';
import { type GoalMonth, type GoalsSummary, type GoalView, uploadCategories } from '../../../../shared/goals.ts';
import type { Fact } from '../../controls/facts.ts';
import { formatDate, formatNumber, NO_VALUE } from '../../texts/formats.ts';
import { joinParts, keepTogether } from '../../texts/lineBreaks.ts';
import type { Journey } from './journey.ts';
import {
  createPaceBadge, createShare, describeCurrent, describePlanMonths, describePortfolio, describeRange, type Ledger, limitShare,
  listVisible, PHASE_TEXTS, type RecordRow,
} from './ledger.ts';
import { expectUploads, rateUploads } from './pace.ts';
import {
  countFiles, countFilesPerMonth, countMonths, formatMix, formatted, money, perMonth, tr,
} from './texts.ts';

/** A number of new files a month. */
export function describeUploadPlan(goal: GoalView, summary: GoalsSummary): Ledger {
  const { uploadsPerMonth: pace, uploadsByType, uploadsCompleted, planUploads, projectedAdditionalEarnings } = goal;
  // The history must be there: this function, describeEarnings and describeJourney all read its
  // months without a check, so a goal with a null history throws here.
  const { months } = goal.history!;
  return {
    steps: [
      {
        label: tr('uploadsCompleted'),
        value: [`${formatNumber(uploadsCompleted)} / ${formatNumber(planUploads)}`],
        note: [createShare(goal.progress), ` ${tr('uploadGoalComplete')}`],
      },
      describeThisMonth(goal, summary.asOf),
      describeEarnings(goal),
    ],
    journey: describeJourney(goal, summary.asOf),
    gained: null,
    now: [
      { label: tr('monthlyUploadPace'), value: [perMonth(formatNumber(pace))], note: [formatMix(uploadsByType)] },
      describePlanMonths(goal),
      describePortfolio(goal),
    ],
    record: {
      title: tr('uploadHistoryTitle'),
      note: tr('uploadHistoryColumns'),
      measure: tr('filesUploaded'),
      rows: listVisible(months).map(month => describeMonth(goal, month, summary.asOf)),
    },
    outlook: [
      {
        label: tr('estimatedAdditionalMonthlyEarnings'),
        value: [projectedAdditionalEarnings === null
          ? NO_VALUE : perMonth(formatted('earnings', projectedAdditionalEarnings))],
        note: [countMonths('projectedAtEnd', goal.months)],
      },
      describeRange(goal),
      describePortfolio(goal),
    ],
  };
}

/** What the plan consists of. */
function listPlanned({ uploadsByType }: GoalView) {
  // Keeps the order of uploadCategories and drops categories with a planned number of 0, so
  // neither the earnings note nor the record rows name them.
  return uploadCategories.filter(category => uploadsByType[category] > 0);
}

/** Half of the first month cannot bring a whole month's uploads. */
function isPartial(goal: GoalView, month: GoalMonth): boolean {
  // A running month is partial only if getStartDay gives a day after the first: with 15 it is,
  // with 1 it counts as a whole month.
  return month.phase === 'partial' || (month.phase === 'current' && getStartDay(goal.startDate, month.key) > 1);
}

/**
 * The figure stands beside the whole month's pace, such as "8 / 20", but the badge compares the 8
 * with what expectUploads gives for asOf, so a month that has just begun is not measured by its
 * full 20.
 */
function describeThisMonth(goal: GoalView, asOf: string): Fact {
  return describeCurrent(goal, tr('thisMonthUploads'), current => {
    // A month without a count is taken as 0 here, so the badge still has a number to compare.
    const uploads = current.uploads ?? 0;
    return {
      value: [
        `${formatNumber(uploads)} / ${formatNumber(goal.uploadsPerMonth)}`, ' ',
        createPaceBadge(uploads >= expectUploads(goal, current, asOf)),
      ],
      note: [tr(isPartial(goal, current) ? 'partialStart' : 'inProgress')],
    };
  });
}

function describeEarnings(goal: GoalView): Fact {
  const label = tr('actualAdditionalMonthlyEarnings');
  // The last month that has begun under the goal. This relies on the months standing from old to
  // new; if there are just reference and future months, the result is undefined and the next line
  // shows a dash.
  const month = goal.history!.months.filter(({ phase }) => phase !== 'reference' && phase !== 'future').at(-1);
  if (!month) return { label, value: [NO_VALUE], note: [tr('earningsFromGoalUploadsUnavailable')] };
  const earnedIn = tr('earningsFromGoalUploads', { month: formatDate(month.key, 'month') });
  return {
    label,
    value: [money(month.uploadEarnings ?? 0)],
    note: [joinParts([earnedIn, ...listPlanned(goal).map(category => keepTogether(tr(category)))])],
  };
}

function describeJourney(goal: GoalView, asOf: string): Journey {
  const { uploadsPerMonth: pace } = goal;
  const { months } = goal.history!;
  const reference = months.filter(({ phase }) => phase === 'reference');
  // A reference month without a count adds 0 but still counts as a month: 10, null and 20 give 30
  // / 3 = 10. With no reference months the divisor is 1, so the average is 0 and not NaN.
  const average = reference.reduce((total, { uploads }) => total + (uploads ?? 0), 0) / Math.max(reference.length, 1);
  // Future months have no uploads yet and stand at the planned pace.
  const getValue = (month: GoalMonth) => (month.phase === 'future' ? pace : month.uploads ?? 0);
  // These are translation keys. The spread comes first so that the three names after it replace
  // those of PHASE_TEXTS in the chart.
  const names = { ...PHASE_TEXTS, partial: 'partialMonth', current: 'partialMonth', future: 'forecast' };
  // The maximum takes in the pace and the average, so the level fits in the chart even above the
  // highest month. The 1 keeps it over zero when there is nothing to show.
  return {
    months: months.map(month => ({
      key: month.key,
      value: getValue(month),
      text: countFiles(getValue(month)),
      phase: tr(names[month.phase]),
      look: rateUploads(goal, month, asOf),
      isPartial: isPartial(goal, month),
    })),
    level: average,
    levelText: countFilesPerMonth(average),
    maximum: Math.max(pace, average, 1, ...months.map(getValue)),
    leastHeight: 3,
    description: tr('uploadChartDescription', { pace: formatNumber(average) }),
    legend: {
      reference: tr('beforeGoal'), met: tr('met'), 'near-target': tr('withinTenPercent'), missed: tr('missed'),
      forecast: tr('forecast'), level: tr('averageMonthlyUploadPace'),
    },
  };
}

function describeMonth(goal: GoalView, month: GoalMonth, asOf: string): RecordRow {
  const pace = formatNumber(goal.uploadsPerMonth);
  const { phase, uploads, uploadMet } = month;
  const look = rateUploads(goal, month, asOf);
  // Months before and after the goal keep the name of their phase. The others go by uploadMet,
  // where null means undecided and must not be read as missed.
  const state = phase === 'reference' || phase === 'future'
    ? PHASE_TEXTS[phase] : uploadMet === null ? 'pending' : uploadMet ? 'metOne' : 'missedOne';
  // With 15 uploads at a pace of 20 the share is 75 before limitShare; a pace of 0 divides by 1
  // instead. Where uploads is null the result is a dash and the plan shows the pace alone, while
  // the share is 0.
  return {
    month,
    phase: tr(isPartial(goal, month) ? 'partialStart' : PHASE_TEXTS[phase]),
    isHighlighted: phase === 'current' || phase === 'partial',
    share: limitShare(((uploads ?? 0) / Math.max(1, goal.uploadsPerMonth)) * 100),
    result: uploads === null ? NO_VALUE : formatNumber(uploads),
    planned: uploads === null ? perMonth(pace) : `${formatNumber(uploads)} / ${pace}`,
    state: tr(state),
    barLook: look,
    stateLook: look,
    categories: listPlanned(goal),
  };
}
