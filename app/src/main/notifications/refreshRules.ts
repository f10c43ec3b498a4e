import { AGENCY_NAMES, type AgencyId } from '../../shared/agencies.ts';
import type { CollectionProject } from '../../shared/collections.ts';
import type { NotificationSettings } from '../../shared/notifications.ts';
import { toRecord } from '../database/assetDb/helpers.ts';
import { NONE } from '../database/salesData/index.ts';
import type { NotificationFigures } from '../notificationFiguresRepository.ts';
import { t } from '../translations.ts';
import { getCountedAgencies, setCountedAgencies } from './countedAgencies.ts';
import { applyFileMilestones } from './fileMilestones.ts';
import { applyMilestones } from './milestones.ts';
import { applyRevenueRule, getComparisons } from './revenueRule.ts';
import { crossed, type RuleTools } from './rules.ts';
import { number, rounded } from './values.ts';

interface Refresh {
  agencyId: AgencyId;
  /** It belongs to the agency's first import, which brings no news. */
  baselineOnly: boolean;
  listCollections: () => Promise<CollectionProject[]>;
}

/** Compares what is stored now with what the rules remember, which they then replace. */
export async function applyRefreshRules(
  tools: RuleTools, { agencyId, baselineOnly, listCollections }: Refresh,
): Promise<void> {
  const { store, reading, now } = tools;
  const settings = store.getSettings();
  const known = getCountedAgencies(store);
  const comparisons = baselineOnly ? [] : getComparisons(settings, now());
  const figures = await reading.getFigures({
    agencies: known && [...known, agencyId],
    agencyId,
    bestSeller: settings.newBestSeller.enabled ? settings.newBestSeller : undefined,
    periods: comparisons.flatMap(({ periods }) => periods),
    withHealth: settings.portfolioHealth.enabled && !baselineOnly,
  });
  // The application can have been closed between an agency's first import and this.
  const isNews = !baselineOnly && (known?.includes(agencyId) ?? true);

  applyCollectionRule(tools, settings, await listCollections(), figures.agencies, isNews);
  await applyFileMilestones(tools, settings, figures.files, isNews);
  applyMilestones(tools, settings, figures, isNews);
  applyAgencyRule(tools, settings, agencyId, figures.agencyEarnings, isNews);
  applyRevenueRule(tools, settings, comparisons, figures.revenues);
  applyHealthRule(tools, settings, figures.health);
  await applyBestSellerRule(tools, settings, figures, isNews);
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
        body: t(`notificationMessages.${text}Body`, { name, value }),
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
    body: t('notificationMessages.agencyEarningsBody', { value: increase }),
    route: 'dashboard',
    data: { agencyId, increase },
  });
}

function applyHealthRule(
  { create }: RuleTools, { portfolioHealth }: NotificationSettings, health: NotificationFigures['health'],
): void {
  const [previous, latest] = health.slice(-2);
  if (!portfolioHealth.enabled || !previous || !latest) return;
  const drop = previous.score - latest.score;
  for (const threshold of portfolioHealth.thresholds) {
    if (drop < threshold) continue;
    create({
      type: 'portfolio-health',
      eventKey: `health:${latest.key}:drop:${threshold}`,
      title: t('notificationMessages.healthDropTitle'),
      body: t('notificationMessages.healthDropBody', { value: rounded(drop, 0), score: rounded(latest.score, 0) }),
      route: 'portfolio-trends',
      data: { period: latest.key, drop, score: latest.score },
    });
  }
}

async function applyBestSellerRule(
  { store, reading, create, now }: RuleTools, { newBestSeller }: NotificationSettings,
  { bestSeller, files }: NotificationFigures, isNews: boolean,
): Promise<void> {
  const { enabled, metric, period } = newBestSeller;
  if (!enabled || bestSeller === NONE) return;
  const stateKey = `best_seller:${period}:${metric}`;
  const assetKey = files.keys[bestSeller]!;
  const previous = store.getState(stateKey) ?? assetKey;
  const [file] = await reading.getTitles([files.items[bestSeller]!]);
  store.setState(stateKey, assetKey);
  if (!isNews || previous === assetKey) return;
  create({
    type: 'best-seller',
    eventKey: `best:${period}:${metric}:${assetKey}:${now()}`,
    title: t('notificationMessages.bestSellerTitle'),
    body: t('notificationMessages.bestSellerBody', { asset: file!.title, metric: t(`notificationMessages.${metric}`) }),
    route: 'sales',
    data: { assetKey, thumbnailUrl: file!.thumbnailUrl },
  });
}
