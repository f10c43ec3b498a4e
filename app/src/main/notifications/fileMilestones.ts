/*
 * Tells of files whose earnings or downloads have crossed one of the user's thresholds since the
 * last evaluation. The values of that evaluation are kept in the store under one key. They are
 * read and compared first, then the titles are fetched and the notifications created, and only at
 * the end do the current values replace them.
 */
import type { NotificationSettings } from '../../shared/notifications.ts';
import { toRecord } from '../database/assetDb/helpers.ts';
import type { NotificationFigures } from '../notificationFiguresRepository.ts';
import { t } from '../translations.ts';
import { crossed, type RuleTools } from './rules.ts';
import { number, rounded } from './values.ts';

type Measure = 'earnings' | 'downloads';

interface Milestone {
  place: number;
  measure: Measure;
  threshold: number;
}

const STATE = 'asset_milestones';
const TEXTS = { earnings: 'assetEarnings', downloads: 'assetDownloads' };

/** A file that is new, or is told from others in another way than before, only gets a value to go by. */
export async function applyFileMilestones(
  { store, reading, create }: RuleTools, { assetMilestones }: NotificationSettings, files: NotificationFigures['files'],
  isNews: boolean,
): Promise<void> {
  const { keys, items, downloads } = files;
  // What sales add up to in binary fractions can stay a hair below the amount that people read.
  const current = { earnings: files.earnings.map(amount => rounded(amount)), downloads };
  // Without news, or with the rule off, nothing is looked for, but the values are still stored
  // below. Otherwise, switching the rule on would report what was crossed long before.
  const reached = isNews && assetMilestones.enabled ? findReached() : [];
  // One title for each milestone, matched by index below, so the order must be kept. A file with
  // several milestones is asked for several times.
  const titles = await reading.getTitles(reached.map(({ place }) => items[place]!));
  for (const [index, { place, measure, threshold }] of reached.entries()) {
    const { title, thumbnailUrl } = titles[index]!;
    create({
      type: 'asset-milestone',
      eventKey: `asset:${keys[place]}:${measure}:${threshold}`,
      title: t(`notificationMessages.${TEXTS[measure]}Title`),
      body: t(`notificationMessages.${TEXTS[measure]}Body`, { asset: title, value: threshold }),
      route: 'sales',
      data: { assetKey: keys[place], thumbnailUrl },
    });
  }
  // Replaces the whole record, so a file that is missing now counts as new when it returns. If
  // fetching the titles fails, this is not reached and the old values stay.
  store.setState(STATE, Object.fromEntries(keys.map((key, place) => (
    [key, { earnings: current.earnings[place], downloads: downloads[place] }]))));

  function findReached(): Milestone[] {
    const known = toRecord(store.getState(STATE));
    return keys.flatMap((key, place) => {
      // Looks at own properties alone: a key such as `constructor` would otherwise be found on the
      // prototype.
      if (!Object.hasOwn(known, key)) return [];
      const previous = toRecord(known[key]);
      return (['earnings', 'downloads'] as const).flatMap(measure => assetMilestones[measure]
        .filter(threshold => crossed(number(previous[measure]), current[measure][place]!, threshold))
        .map(threshold => ({ place, measure, threshold })));
    });
  }
}
