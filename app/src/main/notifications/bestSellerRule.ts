import type { NotificationSettings } from '../../shared/notifications.ts';
import { t } from '../common/translations.ts';
import type { BestSellerQuery } from '../figures/notifications/fileFigures.ts';
import type { NotificationFigures } from '../figures/notifications/index.ts';
import { getMonth } from '../figures/notifications/periods.ts';
import { getCountedAgencies } from './countedAgencies.ts';
import { createRuleRunner, type EvaluationTools, NO_NEWS, type RuleTools } from './rules.ts';
import type { NotificationStore } from './store.ts';

/**
 * Looks for a new best seller after an update of several agencies whose last one has failed. Within such an update each
 * agency can put another file in front for a minute, so that only the refresh of the last one looks.
 */
export async function evaluateBestSeller({ store, reading, now, apply }: EvaluationTools): Promise<void> {
  const startedAt = now();
  const settings = store.getSettings();
  const query = createBestSellerQuery(store, settings, startedAt);
  if (!query) return;
  const { bestSeller } = await reading.getFigures({ agencies: getCountedAgencies(store), bestSeller: query });
  apply(create => createRuleRunner(store, settings, create)('newBestSeller', tools => (
    applyBestSellerRule(tools, settings, bestSeller, startedAt, true))));
}

/** Undefined while the rule is off. */
export function createBestSellerQuery(
  store: NotificationStore, settings: NotificationSettings, now: number,
): BestSellerQuery | undefined {
  const { enabled, metric, period } = settings.newBestSeller;
  if (!enabled) return undefined;
  const previous = store.getState(getLeaderKey(settings));
  return {
    metric,
    month: period === 'month' ? getMonth(now) : undefined,
    previous: typeof previous === 'string' ? previous : undefined,
  };
}

export function applyBestSellerRule(
  { store, create }: RuleTools, settings: NotificationSettings, bestSeller: NotificationFigures['bestSeller'],
  now: number, isNews: boolean,
): string {
  if (!bestSeller) return 'nothing has been sold in its time';
  const { metric, period } = settings.newBestSeller;
  const { key, title, thumbnailUrl, isNew } = bestSeller;
  store.setState(getLeaderKey(settings), key);
  if (!isNews) return NO_NEWS;
  if (!isNew) return 'the same file leads as before';
  create({
    type: 'best-seller',
    eventKey: `best:${period}:${metric}:${key}:${now}`,
    title: t('notificationMessages.bestSellerTitle'),
    body: t('notificationMessages.bestSellerBody', { asset: title, metric: t(`notificationMessages.${metric}`) }),
    route: 'sales',
    data: { assetKey: key, thumbnailUrl },
  });
  return 'the file has been told of before';
}

/** Where the best seller is remembered: one for each period and measure that the user can choose. */
function getLeaderKey({ newBestSeller: { metric, period } }: NotificationSettings): string {
  return `best_seller:${period}:${metric}`;
}
