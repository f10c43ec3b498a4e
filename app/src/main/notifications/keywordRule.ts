import { AGENCY_NAMES, type AgencyId } from '../../shared/agencies.ts';
import { t } from '../common/translations.ts';
import { toRecord } from '../database/assetDb/helpers.ts';
import { rounded } from '../figures/notifications/values.ts';
import type { Visibility } from '../figures/notifications/visibility.ts';
import { createRuleRunner, type EvaluationTools, type RuleTools } from './rules.ts';

/** Tells when a search shows far fewer of the contributor's items than it once did: once, for as long as it lasts. */
export async function evaluateSearch({ store, reading, apply }: EvaluationTools, trackerId: string): Promise<void> {
  const settings = store.getSettings();
  const { enabled, declinePercentage } = settings.keywordVisibility;
  if (!enabled) return;
  const visibility = await reading.getVisibility(trackerId);
  apply(create => createRuleRunner(store, settings, create)('keywordVisibility', tools => (
    visibility.map(atAgency => applyKeywordRule(tools, trackerId, atAgency, declinePercentage)).join(', ')
      || 'no run of the search has read all pages')));
}

function applyKeywordRule(
  { store, create }: RuleTools, trackerId: string, { agencyId, search, latestRunId, latest, maximum }: Visibility,
  threshold: number,
): string {
  const key = `keyword_visibility_alert:${trackerId}:${agencyId}`;
  // Divided last: a share of 0.58 times 100 is a bit less than 58.
  const decline = maximum > 0 ? ((maximum - latest) * 100) / maximum : 0;
  const active = decline >= threshold;
  const known = toRecord(store.getState(key));
  const reason = `${agencyId} shows ${latest} items of at most ${maximum}`;
  if (active && known.active === true && known.threshold === threshold) return `${reason}, as told before`;
  store.setState(key, { active, threshold });
  if (!active) return reason;
  const values = {
    search,
    agency: AGENCY_NAMES[agencyId as AgencyId] ?? agencyId,
    value: rounded(decline, 0),
    current: latest,
    maximum,
  };
  create({
    type: 'keyword-visibility',
    eventKey: `keyword:${trackerId}:${agencyId}:${latestRunId}:decline:${threshold}`,
    title: t('notificationMessages.keywordDeclineTitle'),
    body: t(`notificationMessages.keywordDeclineBody${latest === 1 ? 'One' : ''}`, values),
    route: 'rank-tracking',
    data: { trackerId, agencyId },
  });
  return reason;
}
