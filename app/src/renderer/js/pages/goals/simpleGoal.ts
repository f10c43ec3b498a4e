import { type GoalsSummary, type GoalView, uploadCategories } from '../../../../shared/goals.ts';
import { type Fact, showFacts } from '../../controls/facts.ts';
import { findElement } from '../../elements.ts';
import { formatNumber, formatPercent } from '../../texts/formats.ts';
import { countFiles, formatMix, formatted, metricLabel, perMonth, tr } from './texts.ts';

/** A goal of an older version, by the week or in total: it has no months to show. */
export function drawSimpleGoal(goal: GoalView, summary: GoalsSummary): void {
  const { mode, metric, actual, target, planUploads, uploadsPerMonth, uploadsByType } = goal;
  const isPlan = mode === 'uploads';
  const write = (value: number) => (isPlan ? formatNumber(value) : formatted(metric, value));
  const goalValue = isPlan ? planUploads : target ?? 0;
  showFacts('goals-steps', [
    {
      label: tr('progress'),
      value: [formatPercent(goal.progress)],
      note: [`${write(actual)} / ${write(goalValue)}`],
    },
    { label: tr('remaining'), value: [write(Math.max(0, goalValue - actual))] },
    { label: tr('uploadsCompleted'), value: [formatNumber(goal.uploadsCompleted)], note: [tr('uniqueFiles')] },
    { label: tr('monthlyMixLabel'), value: [perMonth(formatNumber(uploadsPerMonth))], note: [formatMix(uploadsByType)] },
  ]);

  const title = findElement('goals-now-title');
  title.hidden = false;
  title.textContent = tr(isPlan ? 'uploadsByType' : 'portfolioByType');
  const counts = isPlan ? goal.uploadsByCategory : summary.portfolioCategories;
  showFacts('goals-now', uploadCategories.map(category => (
    { label: tr(category), value: [formatNumber(counts[category])] })));
  showFacts('goals-outlook', [...(isPlan ? [describePortfolio(goal)] : []), ...describeProjection(goal)]);
}

function describePortfolio({ planPortfolioFiles, planUploads }: GoalView): Fact {
  const current = formatNumber(planPortfolioFiles - planUploads);
  return {
    label: tr('portfolioAfterPlan'),
    value: [countFiles(planPortfolioFiles)],
    note: [tr('portfolioProjectionHelp', { current, planned: formatNumber(planUploads) })],
  };
}

function describeProjection({ mode, period, metric, planUploads, projection }: GoalView): Fact[] {
  if (!projection) return [];
  const { total, weekly, monthly, low, high, lowWeekly, highWeekly } = projection;
  const isWeekly = mode === 'outcome' && period === 'weekly';
  const label = { metric: metricLabel(metric) };
  const [estimate, value] = total !== null
    ? [tr('projectedTotal'), total]
    : isWeekly ? [tr('projectedWeekly', label), weekly] : [tr('projectedMonthly', label), monthly];
  const range = isWeekly ? [lowWeekly, highWeekly] : [low, high];
  return [
    { label: estimate, value: [formatted(metric, value)] },
    { label: tr(isWeekly ? 'weeklyRange' : 'monthlyRange'), value: [range.map(limit => formatted(metric, limit)).join('–')] },
    { label: tr('plannedUniqueFiles'), value: [formatNumber(planUploads)] },
  ];
}
