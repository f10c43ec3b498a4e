import { AGENCY_NAMES, type AgencyId } from '../../shared/agencies.ts';
import { toRecord } from '../database/assetDb/helpers.ts';
import { t } from '../translations.ts';
import type { RuleTools } from './rules.ts';
import { rounded } from './values.ts';

/** Tells when a search shows far fewer of the contributor's items than it once did: once, for as long as it lasts. */
export async function applyKeywordRule({ store, reading, create }: RuleTools, trackerId: string): Promise<void> {
  const { enabled, declinePercentage: threshold } = store.getSettings().keywordVisibility;
  if (!enabled) return;
  for (const { agencyId, search, latestRunId, latest, maximum } of await reading.getVisibility(trackerId)) {
    const key = `keyword_visibility_alert:${trackerId}:${agencyId}`;
    const decline = maximum > 0 ? ((maximum - latest) / maximum) * 100 : 0;
    if (decline < threshold) {
      store.setState(key, { active: false, threshold });
      continue;
    }
    const known = toRecord(store.getState(key));
    if (known.active === true && known.threshold === threshold) continue;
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
      body: t('notificationMessages.keywordDeclineBody', values),
      route: 'rank-tracking',
      data: { trackerId, agencyId },
    });
    store.setState(key, { active: true, threshold });
  }
}
