import { AGENCY_NAMES, type AgencyId } from '../../shared/agencies.ts';
import type { CollectionProject } from '../../shared/collections.ts';
import type { NotificationSettings } from '../../shared/notifications.ts';
import { numberValue } from '../common/numbers.ts';
import { t } from '../common/translations.ts';
import { toRecord } from '../database/assetDb/helpers.ts';
import type { NotificationFigures } from '../figures/notifications/index.ts';
import { compareHalfYears } from '../figures/notifications/periods.ts';
import { crossed, rounded } from '../figures/notifications/values.ts';
import { applyBestSellerRule, createBestSellerQuery, evaluateBestSeller } from './bestSellerRule.ts';
import { getCountedAgencies, setCountedAgencies } from './countedAgencies.ts';
import { formatNumber } from './formatNumber.ts';
import { applyMilestoneRule, MILESTONE_RULES } from './milestones.ts';
import { applyRevenueRule, getRevenueComparisons } from './revenueRule.ts';
import { createRuleRunner, type EvaluationTools, explainSilence, NO_NEWS, type RuleTools } from './rules.ts';

interface Refresh {
  agencyId: AgencyId;
  /** This refresh belongs to the agency's first import, which brings no news. */
  baselineOnly: boolean;
  /** Some of the agency's sales have no amount in dollars yet. */
  areRatesMissing: boolean;
  /** Another agency follows in the same update. The last one looks for the best seller, also when it fails. */
  hasNext: boolean;
  /** The agencies that the user has left: nobody reads what they sell now. */
  left: readonly AgencyId[];
  listCollections: () => Promise<CollectionProject[]>;
}

const NO_MILESTONES = { earnings: [], downloads: [] };
const REFRESH_RULES = [
  'collectionBreakEven', 'assetMilestones', ...MILESTONE_RULES, 'agencyEarnings', 'revenueChange', 'portfolioHealth',
] as const;

/** Compares what is stored now with what the rules remember, which they then replace. */
export async function evaluateRefresh(
  tools: EvaluationTools, { agencyId, baselineOnly, areRatesMissing, hasNext, left, listCollections }: Refresh,
): Promise<void> {
  const { store, reading, now, apply } = tools;
  const startedAt = now();
  const settings = store.getSettings();
  const { assetMilestones, portfolioHealth } = settings;
  const known = getCountedAgencies(store);
  // With their exchange rates, all sales of a first import would pass for news. The agency is counted when it has them.
  if (areRatesMissing && (baselineOnly || !known?.includes(agencyId))) {
    setCountedAgencies(store, known?.filter(id => id !== agencyId) ?? []);
    return leaveOut(`sales of ${agencyId} wait for their exchange rates`);
  }
  const comparisons = baselineOnly ? [] : getRevenueComparisons(settings, startedAt);
  const figures = await reading.getFigures({
    agencies: known && [...known, agencyId],
    left,
    agencyId,
    milestones: assetMilestones.enabled ? assetMilestones : NO_MILESTONES,
    bestSeller: createBestSellerQuery(store, settings, startedAt),
    comparisons,
    halfYears: portfolioHealth.enabled && !baselineOnly ? compareHalfYears(startedAt) : undefined,
  });
  const isCounted = figures.agencies.includes(agencyId);
  if (baselineOnly && !isCounted) return leaveOut(`the first import of ${agencyId} goes on`);
  // An agency can be unknown after its first import: the application was closed before that was evaluated.
  const isNews = !baselineOnly && (!isCounted || (known?.includes(agencyId) ?? true));
  const collections = await listCollections();

  apply(create => {
    const run = createRuleRunner(store, settings, create);
    run('collectionBreakEven', tools => applyCollectionRule(tools, settings, collections, figures.agencies, isNews));
    run('assetMilestones', tools => (isNews ? applyFileMilestones(tools, figures.milestones) : NO_NEWS));
    for (const rule of MILESTONE_RULES.filter(name => settings[name].enabled)) {
      run(rule, tools => applyMilestoneRule(tools, rule, settings[rule], figures.totals, isNews));
    }
    run('agencyEarnings', tools => (
      applyAgencyRule(tools, settings, agencyId, figures.agencyEarnings, isNews && isCounted)));
    run('revenueChange', tools => (
      baselineOnly ? NO_NEWS : applyRevenueRule(tools, settings, comparisons, figures.revenues)));
    run('portfolioHealth', tools => (baselineOnly ? NO_NEWS : applyHealthRule(tools, settings, figures.health)));
    run('newBestSeller', tools => (hasNext && isNews
      ? 'it waits for the last agency of this update'
      : applyBestSellerRule(tools, settings, figures.bestSeller, startedAt, isNews)));
  });
  // If the application ends before this is stored, the next refresh compares the files with the same old values again. That
  // tells no milestone twice: the notifications above are stored, each event once.
  await store.setTexts(figures.fileTexts);
  setCountedAgencies(store, figures.agencies);

  async function leaveOut(reason: string): Promise<void> {
    for (const rule of REFRESH_RULES) explainSilence(settings, rule, reason);
    // The other agencies of this update have left it to the last one.
    if (hasNext) explainSilence(settings, 'newBestSeller', reason);
    else await evaluateBestSeller(tools);
  }
}

function applyCollectionRule(
  { store, create }: RuleTools, { collectionBreakEven }: NotificationSettings, collections: CollectionProject[],
  agencies: readonly string[], isNews: boolean,
): string {
  const { enabled, approachingEnabled, approachingPercent } = collectionBreakEven;
  const known = toRecord(store.getState('collections'));
  const progress = collections.map(collection => getProgress(collection, agencies));
  if (enabled && isNews) {
    for (const [index, { id, name }] of collections.entries()) {
      const previous = Object.hasOwn(known, id) ? numberValue(known[id]) : undefined;
      const tell = (event: string, text: string, value: number) => create({
        type: 'collection',
        eventKey: `collection:${id}:${event}`,
        title: t(`notificationMessages.${text}Title`),
        body: t(`notificationMessages.${text}Body`, { name, value: formatNumber(value) }),
        route: 'collections',
        data: { collectionId: id },
      });
      if (crossed(previous, progress[index]!, 100)) tell('break-even', 'collectionBreakEven', 100);
      if (approachingEnabled && crossed(previous, progress[index]!, approachingPercent)) {
        tell(`approaching:${approachingPercent}`, 'collectionApproaching', approachingPercent);
      }
    }
  }
  store.setState('collections', Object.fromEntries(collections.map(({ id }, index) => [id, progress[index]])));
  return isNews ? 'no collection has reached anything since the last update' : NO_NEWS;
}

/** How much of the collection's costs these agencies have brought back, in percent. */
function getProgress(
  { breakEvenProgress, agencyEarnings, costs }: CollectionProject, agencies: readonly string[],
): number {
  if (breakEvenProgress === null) return 0;
  const others = agencyEarnings.filter(({ id }) => !agencies.includes(id))
    .reduce((sum, { earnings }) => sum + earnings, 0);
  return rounded(breakEvenProgress - (others / costs.totalInvestment) * 100, 6);
}

function applyFileMilestones({ create }: RuleTools, milestones: NotificationFigures['milestones']): string {
  for (const { file: { key, title, thumbnailUrl }, measure, value } of milestones) {
    const text = measure === 'earnings' ? 'assetEarnings' : 'assetDownloads';
    create({
      type: 'asset-milestone',
      eventKey: `asset:${key}:${measure}:${value}`,
      title: t(`notificationMessages.${text}Title`),
      body: t(`notificationMessages.${text}Body`, { asset: title, value: formatNumber(value) }),
      route: 'sales',
      data: { assetKey: key, thumbnailUrl },
    });
  }
  return 'no file has passed a value since the last update';
}

function applyAgencyRule(
  { store, create }: RuleTools, { agencyEarnings }: NotificationSettings, agencyId: AgencyId, earnings: number,
  isNews: boolean,
): string {
  const { enabled, mode, customAmount } = agencyEarnings;
  const key = `agency_earnings:${agencyId}`;
  const total = rounded(earnings);
  const increase = rounded(total - numberValue(store.getState(key) ?? total));
  store.setState(key, total);
  const minimum = mode === 'custom' ? customAmount : numberValue(mode);
  if (!isNews) return NO_NEWS;
  if (!enabled || increase <= 0 || increase < minimum) return `${agencyId} has earned US$${increase} more`;
  create({
    type: 'agency-earnings',
    eventKey: `agency:${agencyId}:earnings:${total}`,
    title: t('notificationMessages.agencyEarningsTitle', { agency: AGENCY_NAMES[agencyId] }),
    body: t('notificationMessages.agencyEarningsBody', { value: formatNumber(increase) }),
    route: 'dashboard',
    data: { agencyId, increase },
  });
  return `${agencyId} has had this total before`;
}

function applyHealthRule(
  { createOnce }: RuleTools, { portfolioHealth }: NotificationSettings, { late, halfYears }: NotificationFigures['health'],
): string {
  if (late.length > 0) return `it waits for sales of ${late.join(', ')}`;
  const [previous, latest] = halfYears.slice(-2);
  if (!previous || !latest) return 'fewer than two half-years have a score';
  const drop = previous.score - latest.score;
  for (const threshold of portfolioHealth.thresholds) {
    if (drop < threshold) continue;
    createOnce({
      type: 'portfolio-health',
      eventKey: `health:${latest.key}:drop:${threshold}`,
      title: t('notificationMessages.healthDropTitle'),
      body: t('notificationMessages.healthDropBody', { value: rounded(drop, 0), score: rounded(latest.score, 0) }),
      route: 'portfolio-trends',
      data: { period: latest.key, drop, score: latest.score },
    });
  }
  return `the score went from ${previous.score} to ${latest.score}`;
}
