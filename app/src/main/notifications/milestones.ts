import type { NotificationSettings } from '../../shared/notifications.ts';
import { t } from '../common/translations.ts';
import { toRecord } from '../database/assetDb/helpers.ts';
import type { NotificationFigures } from '../figures/notifications/index.ts';
import { rounded } from '../figures/notifications/values.ts';
import { getCountedAgencies } from './countedAgencies.ts';
import { formatNumber } from './formatNumber.ts';
import type { EvaluationTools, RuleTools } from './rules.ts';
import type { NotificationStore } from './store.ts';

type MilestoneRule = keyof typeof MILESTONES;

type Totals = NotificationFigures['totals'];

const MILESTONES = {
  portfolioSize: { text: 'portfolioAssets', route: 'portfolio', total: 'files' },
  lifetimeEarnings: { text: 'lifetimeEarnings', route: 'sales', total: 'earnings' },
  lifetimeDownloads: { text: 'lifetimeDownloads', route: 'sales', total: 'downloads' },
} as const;
export const MILESTONE_RULES = Object.keys(MILESTONES) as MilestoneRule[];

/** The rules that this change of the settings switches on or gives another step: they count from now. */
export function findRestarted(before: NotificationSettings, after: NotificationSettings): MilestoneRule[] {
  return MILESTONE_RULES.filter(rule => after[rule].enabled && (!before[rule].enabled || before[rule].step !== after[rule].step));
}

export function getTargetKey(rule: MilestoneRule): string {
  return `recurring_milestone:${rule}`;
}

export async function startTargets(
  { store, reading, apply }: EvaluationTools, rules: readonly MilestoneRule[],
): Promise<void> {
  const { totals } = await reading.getFigures({ agencies: getCountedAgencies(store) });
  const settings = store.getSettings();
  apply(() => {
    for (const rule of rules) startTarget(store, rule, settings[rule].step, totals);
  });
}

/** One notification for the first target that was passed, however many were. */
export function applyMilestoneRule(
  { store, create }: RuleTools, rule: MilestoneRule, { step }: { step: number }, totals: Totals, isNews: boolean,
): string {
  const total = rounded(totals[MILESTONES[rule].total]);
  const { step: knownStep, target } = toRecord(store.getState(getTargetKey(rule)));
  const isStarted = knownStep === step && typeof target === 'number';
  // Unlike earnings and downloads, files can go: a target that is then more than a step away is set anew.
  if (!isNews || !isStarted || (rule === 'portfolioSize' && target > total + step)) {
    startTarget(store, rule, step, totals);
    return `it counts from ${total} on`;
  }
  if (total < target) return `${total} is less than ${target}`;
  const { text, route } = MILESTONES[rule];
  create({
    type: 'portfolio-milestone',
    eventKey: `${rule}:${target}`,
    title: t(`notificationMessages.${text}Title`),
    body: t(`notificationMessages.${text}Body`, { value: formatNumber(target) }),
    route,
    data: { value: target },
  });
  store.setState(getTargetKey(rule), { step, target: findNextTarget(target, step, total) });
  return `${target} has been passed before`;
}

function startTarget(store: NotificationStore, rule: MilestoneRule, step: number, totals: Totals): void {
  store.setState(getTargetKey(rule), { step, target: rounded(rounded(totals[MILESTONES[rule].total]) + step) });
}

/** The first target above the total. */
function findNextTarget(target: number, step: number, total: number): number {
  const next = rounded(target + (Math.floor((total - target) / step) + 1) * step);
  return next > total ? next : rounded(next + step);
}
