/*
 * Reads the dashboard's goals and draws the first of them as a card, with a progress ring, the
 * target, the months of the plan, the pace and a few details. The mode of the goal chooses between
 * two sets of texts, one for planned uploads and one for a monthly result in downloads or money.
 * The ring, the months and the badge are then built the same way for both. Missing figures arrive
 * as null and are kept apart from a real zero where the difference matters to the reader.
 */
import type { DashboardGoalCard } from '../../../../shared/goals.ts';
import { createElement, createSvgElement, findElement } from '../../elements.ts';
import { t } from '../../shell/translations.ts';
import { formatMoney, formatNumber, formatPercent, getMoneyLocale, NO_VALUE } from '../../texts/formats.ts';
import { joinParts, keepTogether } from '../../texts/lineBreaks.ts';
import { keyFor } from '../../texts/plurals.ts';
import { definePart } from '../definePage.ts';

/**
 * A line of the details, with the tip that explains it.
 */
interface Line {
  text: string;
  title: string;
}

/**
 * The part of the card that depends on the kind of goal. createGoal adds the rest from the goal
 * itself.
 */
interface GoalTexts {
  ringTitle: string;
  targetLabel: string;
  target: string;
  details: Line[];
}

export const goalCard = definePart({
  name: 'dashboard',
  area: 'dashboard-goal',
  load: () => window.api.getDashboardGoals(),
  // Only the first goal is drawn. An empty list gives undefined, which hides the card.
  draw: ([goal]) => renderGoal(goal),
});

function renderGoal(goal: DashboardGoalCard | undefined): void {
  const heading = findElement('dashboard-goal-title');
  // A missing or blank name is filtered out, so the heading does not end in a lonely hyphen. The
  // same text is the tip, for a heading that is cut off.
  heading.textContent = heading.title = [t('goals.dashboardTitle'), goal?.name.trim()].filter(Boolean).join(' - ');
  findElement('dashboard-goal').hidden = !goal;
  // Without a goal the old content is removed too, not just hidden.
  findElement('dashboard-goal-content').replaceChildren(...(goal ? createGoal(goal) : []));
}

function createGoal(goal: DashboardGoalCard): HTMLElement[] {
  // Every mode other than uploads is described by its outcome.
  const texts = goal.mode === 'uploads' ? describeUploadPlan(goal) : describeOutcome(goal);
  return [
    createElement('div', { className: 'dashboard-goal-progress' },
      createRing(goal, texts.ringTitle),
      createElement('dl', {},
        createFact(texts.targetLabel, createElement('strong', {}, texts.target)),
        createFact(t('goals.completedPlanMonths'), writePlanMonths(goal)))),
    createElement('dl', { className: 'dashboard-goal-pace' }, createFact(t('dashboard.month'), createPaceBadge(goal))),
    createElement('div', { className: 'dashboard-goal-details' },
      ...texts.details.map(({ text, title }) => createElement('p', { title }, text))),
  ];
}

function writePlanMonths({ completedPlanMonths, metPlanMonths, paceTarget }: DashboardGoalCard): string {
  // Months are met or missed by their uploads: without a pace, those that have reached the target would pass for missed.
  if (paceTarget === 0) return plain(completedPlanMonths);
  // Completed months that did not meet the pace: 5 completed and 3 met leave 2 missed. The lower
  // limit of 0 covers a count of met months that is above the completed ones.
  const missed = Math.max(completedPlanMonths - metPlanMonths, 0);
  // Both counts are written even when one is 0. The key depends on the count, so that one month
  // and several are worded differently.
  return joinParts(([['met', metPlanMonths], ['missed', missed]] as const)
    .map(([key, count]) => keepTogether(`${plain(count)} ${t(`goals.${keyFor(key, count)}`)}`)));
}

function describeUploadPlan({ actual, mainTarget, additionalMonthlyEarnings }: DashboardGoalCard): GoalTexts {
  const earningsLabel = t('goals.additionalMonthlyEarnings');
  // Null means that there is no estimate, and a sign for no value is shown instead of an amount of
  // zero.
  const earnings = additionalMonthlyEarnings === null ? NO_VALUE : perMonth(additionalMonthlyEarnings);
  return {
    ringTitle: t('goals.cardUploadsShare', { actual: plain(actual), target: plain(mainTarget) }),
    targetLabel: t('goals.totalUploadsPlanned'),
    target: `${plain(mainTarget)} ${t('goals.files')}`,
    details: [{ text: `${earningsLabel}: ${earnings}`, title: earningsLabel }],
  };
}

function describeOutcome({ metric, actual, mainTarget, averageMonthlyMetric }: DashboardGoalCard): GoalTexts {
  // A missing average is shown as 0, unlike the missing earnings of an upload plan.
  const average = averageMonthlyMetric ?? 0;
  // The tip says why the trend beside this card shows Getty's sales a month earlier.
  const lastMonth = `${t('goals.lastMonth')}. ${t('goals.thisMonthHelp')}`;
  if (metric === 'downloads') {
    return {
      ringTitle: t('goals.cardDownloadsShare', { actual: plain(actual), target: plain(mainTarget) }),
      targetLabel: t('goals.monthlyDownloadsTarget'),
      target: `${plain(mainTarget)} / ${t('goals.monthShort')}`,
      details: [
        { text: t('goals.cardLastDownloads', { value: plain(actual) }), title: lastMonth },
        {
          text: t('goals.cardAverageDownloads', { value: plain(Math.round(average)) }),
          title: t('goals.averageMonthlyDownloads'),
        },
      ],
    };
  }
  // Any metric other than downloads is told as money.
  return {
    ringTitle: t('goals.cardEarningsShare', { actual: money(actual), target: money(mainTarget) }),
    targetLabel: t('goals.monthlyEarningsTarget'),
    target: perMonth(mainTarget),
    details: [
      { text: t('goals.cardLastMonth', { value: money(actual) }), title: lastMonth },
      { text: t('goals.cardAverage', { value: money(average) }), title: t('goals.averageMonthlyEarnings') },
    ],
  };
}

function createRing({ mode, name, progressPercent }: DashboardGoalCard, title: string): HTMLElement {
  // Rounded once, so that the arc and the written percentage agree. Without a percentage the arc
  // stays empty and the text in the ring shows the sign for no value.
  const progress = Math.round(progressPercent ?? 0);
  const percent = formatPercent(progress);
  // A path length of 100 lets the dash be given in percent, whatever the radius. A progress of
  // 42.4 becomes a dash of 42 followed by a gap that covers the rest. At 130 the dash is longer
  // than the circle: the ring is full, and the text still says 130 percent.
  const circle = { cx: 50, cy: 50, r: 44, pathLength: 100 };
  return createElement('div', { className: 'dashboard-goal-ring', role: 'img', ariaLabel: `${name}: ${percent}` },
    createSvgElement('svg', { viewBox: '0 0 100 100', 'aria-hidden': 'true' },
      createSvgElement('circle', circle),
      createSvgElement('circle', { ...circle, 'stroke-dasharray': `${progress} 100` })),
    createElement('strong', { title }, progressPercent === null ? NO_VALUE : percent),
    // Says that the share is last month's: the goals page shows that of the running month.
    ...(mode === 'outcome' && progressPercent !== null ? [createElement('small', {}, t('goals.lastMonth'))] : []));
}

function createPaceBadge({ paceOnTrack, paceTarget, paceUploaded }: DashboardGoalCard): HTMLElement {
  // Three cases: null means that there is no pace to judge and leaves the badge without a colour,
  // while true and false give it the look of success or danger.
  const [look, key] = paceOnTrack === null
    ? ['', 'noUploadPace']
    : paceOnTrack ? ['badge--success', 'onTrack'] : ['badge--danger', 'dashboardBehindPace'];
  const status = t(`goals.${key}`);
  // A target of 0 would read as a share of nothing, so the status then stands alone.
  const text = paceTarget > 0
    ? t('goals.dashboardPaceProgress', { status, uploaded: plain(paceUploaded), target: plain(paceTarget) })
    : status;
  return createElement('span', { className: `badge ${look}` }, text);
}

/**
 * Each pair gets its own div, which a description list allows, so that label and value can be laid
 * out together.
 */
function createFact(label: string, value: Node | string): HTMLElement {
  return createElement('div', {}, createElement('dt', {}, label), createElement('dd', {}, value));
}

/**
 * Up to three decimals, and none for a whole number.
 */
function plain(value: number): string {
  return formatNumber(value, [0, 3]);
}

/**
 * Used for the target of an earnings goal and for the extra earnings of an upload plan, so that
 * both are worded alike.
 */
function perMonth(amount: number): string {
  return t('goals.cardPerMonth', { value: money(amount) });
}

/** Without decimals for whole amounts. */
function money(value: number): string {
  return formatMoney(value, { locale: getMoneyLocale(), decimals: [0, 2] });
}
