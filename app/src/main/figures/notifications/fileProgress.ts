import type { Database } from 'better-sqlite3';

import type { NotificationSettings } from '../../../shared/notifications.ts';
import { numberValue } from '../../common/numbers.ts';
import { parseRecord, toRecord } from '../../database/assetDb/helpers.ts';
import type { FileFigures } from './fileFigures.ts';
import { crossed, rounded } from './values.ts';

/** The values that a file can pass. */
export type Milestones = Pick<NotificationSettings['assetMilestones'], 'earnings' | 'downloads'>;

export interface PassedMilestone {
  /** Place of the file. */
  place: number;
  measure: keyof Milestones;
  value: number;
}

const MEASURES = ['earnings', 'downloads'] as const;
const KEY = 'asset_milestones';
/** What is remembered of more files stands in several texts: storing it must not hold up the main process. */
const FILES_IN_TEXT = 5000;
const NO_FILES = '{}';
const SELECT_TEXTS = `
  SELECT key, value_json FROM notification_state WHERE key = @key OR key GLOB @key || ':*'`;

/**
 * Compares each file with what is remembered of it. A file that isn't remembered yet passes no milestone: its figures are
 * only noted for the next time. `renewKey` gives the key that a remembered file has today.
 */
export function compareFiles(
  db: Database, { earnings, downloads }: Pick<FileFigures, keyof Milestones>, keys: readonly string[],
  milestones: Milestones, renewKey: (key: string) => string,
): { passed: PassedMilestone[]; texts: Record<string, string> } {
  const current = keys.map((_, place) => (
    // What sales add up to in binary fractions can stay a hair below the amount that people read.
    { earnings: rounded(earnings[place]), downloads: downloads[place]! }));
  const stored = new Map(db.prepare<[object], [string, string]>(SELECT_TEXTS).raw().all({ key: KEY }));
  const texts: Record<string, string> = {};
  const changed: number[] = [];
  for (let start = 0; start < Math.max(keys.length, 1); start += FILES_IN_TEXT) {
    const entries = keys.slice(start, start + FILES_IN_TEXT).map((key, index) => [key, current[start + index]]);
    const text = JSON.stringify(Object.fromEntries(entries));
    const textKey = start === 0 ? KEY : `${KEY}:${start / FILES_IN_TEXT}`;
    if (stored.get(textKey) === text) stored.delete(textKey);
    else {
      texts[textKey] = text;
      changed.push(start);
    }
  }
  // The portfolio has become smaller.
  for (const [key, text] of stored) if (text !== NO_FILES) texts[key] ??= NO_FILES;

  // Where a text is the same as before, no file has passed anything.
  const known = new Map<string, Record<keyof Milestones, number>>();
  for (const [key, value] of [...stored.values()].flatMap(text => Object.entries(parseRecord(text)))) {
    const { earnings: earned, downloads: sold } = toRecord(value);
    // Two remembered files can have become one.
    const file = renewKey(key);
    const other = known.get(file);
    known.set(file, {
      earnings: rounded(numberValue(earned) + (other?.earnings ?? 0)),
      downloads: numberValue(sold) + (other?.downloads ?? 0),
    });
  }
  const passed = changed.flatMap(start => keys.slice(start, start + FILES_IN_TEXT).flatMap((key, index) => {
    const place = start + index;
    const previous = known.get(key);
    return !previous ? [] : MEASURES.flatMap(measure => milestones[measure]
      .filter(value => crossed(previous[measure], current[place]![measure], value))
      .map(value => ({ place, measure, value })));
  }));
  return { passed, texts };
}
