import { AGENCY_NAMES, type AgencyId } from '../../shared/agencies.ts';
import type { CollectionProject } from '../../shared/collections.ts';
import type { NotificationSettings } from '../../shared/notifications.ts';
import { t } from '../common/translations.ts';
import { toRecord } from '../database/assetDb/helpers.ts';
import type { NotificationFigures } from '../figures/notifications/index.ts';
import { compareHalfYears, getMonth } from '../figures/notifications/periods.ts';
import { crossed, number, rounded } from '../figures/notifications/values.ts';
import { getCountedAgencies, setCountedAgencies } from './countedAgencies.ts';
import { formatNumber } from './formatNumber.ts';
import { applyMilestones } from './milestones.ts';
import { applyRevenueRule, getRevenueComparisons } from './revenueRule.ts';
import { createOnce, type EvaluationTools, type RuleTools } from './rules.ts';

interface Refresh {
  agencyId: AgencyId;
  /** It belongs to the agency's first import, which brings no news. */
  baselineOnly: boolean;
  listCollections: () => Promise<CollectionProject[]>;
}

const NO_MILESTONES = { earnings: [], downloads: [] };

/** Compares what is stored now with what the rules remember, which they then replace. */
export async function evaluateRefresh(
  { store, reading, now, apply }: EvaluationTools, { agencyId, baselineOnly, listCollections }: Refresh,
): Promise<void> {
  const startedAt = now();
  const settings = store.getSettings();
  const { assetMilestones, newBestSeller, portfolioHealth } = settings;
  const leader = store.getState(getLeaderKey(settings));
  const known = getCountedAgencies(store);
  const comparisons = baselineOnly ? [] : getRevenueComparisons(settings, startedAt);
  const figures = await reading.getFigures({
    agencies: known && [...known, agencyId],
    agencyId,
    milestones: assetMilestones.enabled ? assetMilestones : NO_MILESTONES,
    bestSeller: newBestSeller.enabled
      ? {
          metric: newBestSeller.metric,
          month: newBestSeller.period === 'month' ? getMonth(startedAt) : undefined,
          previous: typeof leader === 'string' ? leader : undefined,
        }
      : undefined,
    comparisons,
    halfYears: portfolioHealth.enabled && !baselineOnly ? compareHalfYears(startedAt) : undefined,
  });
  const isCounted = figures.agencies.includes(agencyId);
  // Its first import goes on: none of it is in the figures.
  if (baselineOnly && !isCounted) return;
  // The application can have been closed between an agency's first import and this.
  const isNews = !baselineOnly && (!isCounted || (known?.includes(agencyId) ?? true));
  const collections = await listCollections();

  apply(tools => {
    applyCollectionRule(tools, settings, collections, figures.agencies, isNews);
    if (isNews) applyFileMilestones(tools, figures.milestones);
    applyMilestones(tools, settings, figures.totals, isNews);
    applyAgencyRule(tools, settings, agencyId, figures.agencyEarnings, isNews && isCounted);
    applyRevenueRule(tools, settings, comparisons, figures.revenues);
    applyHealthRule(tools, settings, figures.health);
    applyBestSellerRule(tools, settings, figures.bestSeller, startedAt, isNews);
  });
  // Stopped in between, the files are compared again with what they were: their milestones are known by then.
  await store.setTexts(figures.fileTexts);
  setCountedAgencies(store, figures.agencies);
}

function applyCollectionRule(
  { store, create }: RuleTools, { collectionBreakEven }: NotificationSettings, collections: CollectionProject[],
  agencies: readonly string[], isNews: boolean,
): void {
  const { enabled, approachingEnabled, approachingPercent } = collectionBreakEven;
  const known = toRecord(store.getState('collections'));
  const progress = collections.map(collection => getProgress(collection, agencies));
  if (enabled && isNews) {
    for (const [index, { id, name }] of collections.entries()) {
      const previous = Object.hasOwn(known, id) ? number(known[id]) : undefined;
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
}

/** What these agencies have brought back of the investment, in percent. */
function getProgress(
  { breakEvenProgress, agencyEarnings, costs }: CollectionProject, agencies: readonly string[],
): number {
  if (breakEvenProgress === null) return 0;
  const others = agencyEarnings.filter(({ id }) => !agencies.includes(id))
    .reduce((sum, { earnings }) => sum + earnings, 0);
  return rounded(breakEvenProgress - (others / costs.totalInvestment) * 100, 6);
}

function applyFileMilestones({ create }: RuleTools, milestones: NotificationFigures['milestones']): void {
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
}

function applyAgencyRule(
  { store, create }: RuleTools, { agencyEarnings }: NotificationSettings, agencyId: AgencyId, earnings: number,
  isNews: boolean,
): void {
  const { enabled, mode, customAmount } = agencyEarnings;
  const key = `agency_earnings:${agencyId}`;
  const total = rounded(earnings);
  const increase = rounded(total - number(store.getState(key) ?? total));
  store.setState(key, total);
  const minimum = mode === 'custom' ? customAmount : number(mode);
  if (!isNews || !enabled || increase <= 0 || increase < minimum) return;
  create({
    type: 'agency-earnings',
    eventKey: `agency:${agencyId}:earnings:${total}`,
    title: t('notificationMessages.agencyEarningsTitle', { agency: AGENCY_NAMES[agencyId] }),
    body: t('notificationMessages.agencyEarningsBody', { value: formatNumber(increase) }),
    route: 'dashboard',
    data: { agencyId, increase },
  });
}

function applyHealthRule(
  tools: RuleTools, { portfolioHealth }: NotificationSettings, health: NotificationFigures['health'],
): void {
  const [previous, latest] = health.slice(-2);
  if (!portfolioHealth.enabled || !previous || !latest) return;
  const drop = previous.score - latest.score;
  for (const threshold of portfolioHealth.thresholds) {
    if (drop < threshold) continue;
    createOnce(tools, {
      type: 'portfolio-health',
      eventKey: `health:${latest.key}:drop:${threshold}`,
      title: t('notificationMessages.healthDropTitle'),
      body: t('notificationMessages.healthDropBody', { value: rounded(drop, 0), score: rounded(latest.score, 0) }),
      route: 'portfolio-trends',
      data: { period: latest.key, drop, score: latest.score },
    });
  }
}

function applyBestSellerRule(
  { store, create }: RuleTools, settings: NotificationSettings,
  bestSeller: NotificationFigures['bestSeller'], now: number, isNews: boolean,
): void {
  if (!bestSeller) return;
  const { metric, period } = settings.newBestSeller;
  const { key, title, thumbnailUrl, isNew } = bestSeller;
  store.setState(getLeaderKey(settings), key);
  if (!isNews || !isNew) return;
  create({
    type: 'best-seller',
    eventKey: `best:${period}:${metric}:${key}:${now}`,
    title: t('notificationMessages.bestSellerTitle'),
    body: t('notificationMessages.bestSellerBody', { asset: title, metric: t(`notificationMessages.${metric}`) }),
    route: 'sales',
    data: { assetKey: key, thumbnailUrl },
  });
}

/** Each choice has a leader of its own. */
function getLeaderKey({ newBestSeller: { metric, period } }: NotificationSettings): string {
  return `best_seller:${period}:${metric}`;
}
