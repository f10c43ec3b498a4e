/*
 * Turns what a page sent, with no types to rely on, into settings that can be stored, or throws a
 * translated message at the first broken rule. The mode decides which other fields count. Upload
 * counts are checked before name, target and months, and their sum is worked out here, not taken
 * over from the page.
 */
import { uploadTotal } from '../../shared/goalProjection.ts';
import {
  type GoalInput, HIGHEST_TARGET, MOST_GOAL_MONTHS, MOST_UPLOADS, uploadCategories, type UploadMix,
} from '../../shared/goals.ts';
import { cutText } from '../common/sanitizing.ts';
import { t } from '../common/translations.ts';

interface GoalSettings extends Omit<GoalInput, 'target'> {
  target: number | null;
}

const MOST_NAME_CHARACTERS = 100;

/** What a page has sent, as it is stored. The first thing that is wrong is an error for the user. */
export function cleanInput(input: Record<string, unknown>): GoalSettings {
  const mode = input.mode === 'uploads' ? 'uploads' : 'outcome';
  // Needs the mode first: a goal for uploads gets 'earnings' here and a null target below,
  // whatever was sent.
  const metric = mode === 'outcome' && input.metric === 'downloads' ? 'downloads' : 'earnings';
  const uploadsByType = cleanMix(input);
  const uploadsPerMonth = uploadTotal(uploadsByType);

  const name = cutText(String(input.name ?? '').trim(), MOST_NAME_CHARACTERS);
  refuseUnless(name !== '', 'refusedName');
  const target = mode === 'outcome' ? Number(input.target ?? NaN) : null;
  if (target !== null) {
    // A target that is missing or no number is NaN here, fails both comparisons and is refused
    // too.
    refuseUnless(target > 0 && target <= HIGHEST_TARGET, 'refusedTarget');
    refuseUnless(metric === 'earnings' || Number.isInteger(target), 'refusedDownloads');
  }
  const months = Number(input.months ?? NaN);
  refuseUnless(Number.isInteger(months) && months >= 1 && months <= MOST_GOAL_MONTHS, 'refusedMonths');
  refuseUnless(uploadsPerMonth <= MOST_UPLOADS, 'refusedPlan');
  refuseUnless(mode === 'outcome' || uploadsPerMonth > 0, 'refusedNoUploads');
  return { name, mode, metric, period: 'monthly', target, months, uploadsPerMonth, uploadsByType };
}

function cleanMix({ uploadsByType, uploadsPerMonth }: Record<string, unknown>): UploadMix {
  const given = (uploadsByType ?? {}) as Record<string, unknown>;
  return Object.fromEntries(uploadCategories.map(category => {
    // A bare uploadsPerMonth stands in for a missing photo count: { uploadsPerMonth: 12 } becomes
    // 12 photos and 0 of the rest.
    const count = Number(given[category] ?? (category === 'photos' ? uploadsPerMonth : null) ?? 0);
    refuseUnless(Number.isInteger(count) && count >= 0, 'refusedUploads');
    return [category, count];
  })) as UploadMix;
}

function refuseUnless(isRight: boolean, text: string): void {
  if (!isRight) throw new Error(t(`goals.${text}`));
}
