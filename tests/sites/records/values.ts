import type { AgencyId } from '../../../app/src/shared/agencies.ts';
import {
  type FileKind, type Item, type Payment, type Sale, type Stage, type StockFile, getStage,
} from '../contributor.ts';
import { drawPicture } from '../pictures.ts';
import type { Site } from '../site.ts';

/** What an agency's records depend on. */
export type SiteFacts = Pick<Site, 'contributor' | 'getOrigin' | 'isGenerous'>;

/** Every month as three letters, which begin its English name. */
export const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

const NUMBERS = {
  2: new Intl.NumberFormat('en-US', { minimumFractionDigits: 2, maximumFractionDigits: 2 }),
  3: new Intl.NumberFormat('en-US', { minimumFractionDigits: 3, maximumFractionDigits: 3 }),
};

/** The agency's items in one stage, newest first. */
export function listItems({ contributor }: SiteFacts, agencyId: AgencyId, stage: Stage): Item[] {
  return contributor.getAccount(agencyId).items.filter(item => getStage(item, contributor.now) === stage);
}

/** Sales and other payments together, newest first. */
export function listEntries({ contributor }: SiteFacts, agencyId: AgencyId): (Sale | Payment)[] {
  const { sales, payments } = contributor.getAccount(agencyId);
  return [...sales, ...payments].sort((a, b) => b.time - a.time);
}

export function countKinds(items: Item[]): Record<FileKind | 'total', number> {
  const counts = { total: items.length, photo: 0, video: 0, vector: 0, illustration: 0 };
  for (const { file } of items) counts[file.kind] += 1;
  return counts;
}

export function getPicture({ id, subject, light }: StockFile): string {
  return drawPicture(id, subject.scene, light);
}

/** The calendar day in UTC, YYYY-MM-DD. */
export function toDay(time: number): string {
  return new Date(time).toISOString().slice(0, 10);
}

/** A title as part of an address. */
export function toAddressWords(title: string): string {
  return title.toLowerCase().replace(/[^a-z]+/g, '-');
}

export function toMoneyText(amount: number, sign = '$', digits: keyof typeof NUMBERS = 2): string {
  return `${amount < 0 ? '-' : ''}${sign}${NUMBERS[digits].format(Math.abs(amount))}`;
}

/** Some agencies have put the minus of a refund before the sign and behind it. */
export function toChangingMoneyText(amount: number, time: number, digits?: keyof typeof NUMBERS): string {
  const text = toMoneyText(amount, '$', digits);
  return Math.floor(time / 86_400_000) % 2 === 0 ? text : text.replace('-$', '$-');
}
