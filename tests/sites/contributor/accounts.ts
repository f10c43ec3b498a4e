import type { AgencyId } from '../../../app/src/shared/agencies.ts';
import { DAY_MS } from '../../../app/src/shared/calendar.ts';
import { type Random, createRandom } from '../../support/random.ts';
import { type StockFile, WEEK_MS, drawNormal, getWeekOfYear } from './files.ts';
import { MARKETS, type Market, type Offer, type PaymentPlan } from './markets.ts';
import { SUBJECTS, getDemand } from './subjects.ts';

export type Stage = 'uploaded' | 'inReview' | 'incomplete' | 'rejected' | 'online';

/** A file at one agency. */
export interface Item {
  /** The agency's own number for it. */
  id: number;
  file: StockFile;
  uploadedAt: number;
  submittedAt: number;
  reviewedAt: number;
  /** From this time on the agency doesn't know the item any more. Infinity: it stays. */
  takenDownAt: number;
  verdict: 'accepted' | 'rejected' | 'incomplete';
  /** How well it sells there, 1 on average. */
  appeal: number;
  views: number;
  /** What it has brought so far, refunds taken off. */
  downloads: number;
  earned: number;
}

export interface Sale {
  item: Item;
  time: number;
  offer: Offer;
  /** In the account's currency; negative when the buyer got the money back. */
  amount: number;
  /** Not every agency tells it. */
  country: string;
}

/** Money that belongs to no item. */
export interface Payment {
  label: string;
  time: number;
  amount: number;
}

/** What one agency knows of the contributor and has booked so far, newest first. */
export interface Account {
  currency: Market['currency'];
  items: Item[];
  /** Items that the agency doesn't know any more. */
  takenDown: Item[];
  sales: Sale[];
  payments: Payment[];
  payouts: Payment[];
  balance: number;
}

interface AccountOptions {
  agencyId: AgencyId;
  files: StockFile[];
  seed: number;
  /** The day on which the contributor joined. */
  start: number;
  now: number;
  /** How often a file sells in a year at Adobe Stock, on average. */
  salesPerFile: number;
  uploadDays: number;
  /** The share of items that are taken down later. */
  changed: number;
}

const WEEKS_A_YEAR = 365.25 / 7;
/** January first: buyers are away in summer and busy before the year's end. */
const MONTHS = [0.88, 0.94, 1.04, 1.03, 1.02, 0.94, 0.85, 0.87, 1.07, 1.14, 1.16, 0.97];
/** Sunday first. */
const WEEKDAYS = [0.55, 1.15, 1.25, 1.22, 1.2, 1.08, 0.55];

/** Names as Getty's statements have them, the most frequent first. */
const COUNTRIES = [
  'United States', 'Germany', 'United Kingdom', 'France', 'Japan', 'Canada', 'Australia', 'Netherlands', 'Spain',
  'Italy', 'Brazil', 'Sweden', 'Switzerland', 'India', 'South Korea', 'Mexico', 'Poland', 'Austria', 'Singapore',
  'South Africa',
];

export function createAccount(options: AccountOptions): Account {
  const { agencyId, files, seed, start, now, salesPerFile } = options;
  const market = MARKETS[agencyId];
  const accountSeed = seed + hashText(agencyId);
  const items = files
    .flatMap(file => createItem(file, market, options, createRandom(accountSeed * 50_021 + file.id)) ?? [])
    .filter(({ uploadedAt }) => uploadedAt <= now);
  const sales = createSales(items, market, accountSeed, start, now, salesPerFile * market.pace);
  for (const { item, amount } of sales) {
    item.downloads += Math.sign(amount);
    item.earned = roundToCents(item.earned + amount);
  }
  const payments = market.payments.flatMap(plan => createPayments(plan, items, start, now));
  const { payouts, balance } = payOut([...sales, ...payments], market.minimumPayout, start, now);
  return {
    currency: market.currency,
    takenDown: items.filter(({ takenDownAt }) => takenDownAt <= now),
    items: items.filter(({ takenDownAt }) => takenDownAt > now).sort((a, b) => b.uploadedAt - a.uploadedAt || b.id - a.id),
    sales: sales.sort((a, b) => b.time - a.time),
    payments: payments.sort((a, b) => b.time - a.time),
    payouts: payouts.reverse(),
    balance,
  };
}

export function getStage({ submittedAt, reviewedAt, verdict }: Item, now: number): Stage {
  if (now < submittedAt) return 'uploaded';
  if (now < reviewedAt) return 'inReview';
  return verdict === 'accepted' ? 'online' : verdict;
}

/** Null: the contributor doesn't offer the file there. */
function createItem(
  file: StockFile, market: Market, { start, uploadDays, changed }: AccountOptions, random: Random,
): Item | null {
  if (random() > market.offered[file.kind] || (file.isGenerated && !market.takesGenerated)) return null;
  // Who joins later brings the older files in the first weeks.
  const readyAt = Math.max(file.finishedAt, start + random() * 40 * DAY_MS);
  const uploadMs = uploadDays * DAY_MS;
  const uploadTime = uploadMs > 0 ? Math.ceil(readyAt / uploadMs) * uploadMs + file.id * 1000 : readyAt;
  const uploadedAt = Math.floor(uploadTime / 1000) * 1000;
  const submittedAt = uploadedAt + random() * 2 * DAY_MS;
  const chance = random();
  const { accepted } = market;
  const appeal = file.appeal * Math.exp(0.5 * drawNormal(random) - 0.125);
  const item: Item = {
    id: market.firstItemId + file.id * 37 + Math.floor(random() * 37),
    file,
    uploadedAt,
    submittedAt,
    reviewedAt: submittedAt + (1 + random() * 9) * DAY_MS,
    verdict: chance < accepted ? 'accepted' : chance < accepted + (1 - accepted) * 0.92 ? 'rejected' : 'incomplete',
    appeal,
    views: Math.round(appeal * (40 + random() * 60)),
    takenDownAt: Infinity,
    downloads: 0,
    earned: 0,
  };
  if (random() < changed) item.takenDownAt = item.reviewedAt + (5 + random() * 150) * DAY_MS;
  return item;
}

function createSales(
  items: Item[], market: Market, seed: number, start: number, now: number, salesPerItem: number,
): Sale[] {
  const accepted = items.filter(({ verdict }) => verdict === 'accepted').sort((a, b) => a.reviewedAt - b.reviewedAt);
  const sales: Sale[] = [];
  // For each item, how much it and all earlier ones are wanted together. So later items don't change the sales of the past.
  const wanted = new Float64Array(accepted.length);
  let week = -1;
  let online = 0;
  for (let day = start; day <= now; day += DAY_MS) {
    const random = createRandom(seed * 100_003 + day / DAY_MS);
    while (online < accepted.length && accepted[online]!.reviewedAt <= day) online += 1;
    if (online === 0) continue;
    if (week !== Math.floor(day / WEEK_MS)) {
      week = Math.floor(day / WEEK_MS);
      const wishes = new Map(SUBJECTS.map(subject => [subject, getDemand(subject, getWeekOfYear(day))]));
      let sum = 0;
      for (const [index, item] of accepted.entries()) {
        sum += getPull(item, week) * wishes.get(item.file.subject)!;
        wanted[index] = sum;
      }
    }
    const total = wanted[online - 1]!;
    const date = new Date(day);
    const demand = MONTHS[date.getUTCMonth()]! * WEEKDAYS[date.getUTCDay()]! * (0.7 + 0.6 * random());
    const mean = (salesPerItem / 365) * total * demand;
    for (let left = countEvents(mean, random); left > 0; left -= 1) {
      const item = accepted[findFirstAbove(wanted, online, random() * total)]!;
      const sale = createSale(item, item.file.kind === 'video' ? market.videos : market.pictures, day, random);
      sales.push(sale);
      const refundedAt = sale.time + Math.ceil(random() * 20) * DAY_MS;
      if (random() < market.refunded) sales.push({ ...sale, time: refundedAt, amount: -sale.amount });
    }
  }
  return sales.filter(({ time, item }) => time <= now && time < item.takenDownAt);
}

/** How often an item is bought in a week, next to an average one: by age, and when it has just taken off. */
function getPull({ file, appeal, reviewedAt }: Item, week: number): number {
  const age = Math.max(0, week - reviewedAt / WEEK_MS);
  const freshness = 0.4 + Math.min(1, age / 8) * Math.exp(-age / (3 * WEEKS_A_YEAR));
  const sinceBoom = file.boomWeek === null ? -1 : week - file.boomWeek;
  const boom = sinceBoom < 0 ? 0 : 14 * Math.min(1, (sinceBoom + 1) / 3) * Math.exp(-sinceBoom / 7);
  return (appeal + boom) * freshness;
}

function createSale(item: Item, offers: Offer[], day: number, random: Random): Sale {
  let chance = random() * offers.reduce((sum, { weight }) => sum + weight, 0);
  const offer = offers.find(({ weight }) => (chance -= weight) < 0) ?? offers[0]!;
  return {
    item,
    time: day + Math.floor(random() * 86_400) * 1000,
    offer,
    amount: offer.amounts[Math.floor(random() ** 1.5 * offer.amounts.length)]!,
    country: COUNTRIES[Math.floor(random() ** 2.4 * COUNTRIES.length)]!,
  };
}

function createPayments(plan: PaymentPlan, items: Item[], start: number, now: number): Payment[] {
  const payments: Payment[] = [];
  for (const month = new Date(start); month.getTime() <= now; month.setUTCMonth(month.getUTCMonth() + 1, 1)) {
    if (!plan.months.includes(month.getUTCMonth() + 1)) continue;
    const time = Date.UTC(month.getUTCFullYear(), month.getUTCMonth(), plan.day, 12);
    const online = items.filter(item => item.reviewedAt <= time && item.verdict === 'accepted').length;
    // No two payments of a kind are alike, unless the same plan is there twice.
    const amount = roundToCents(online * plan.perItem * (0.6 + 0.8 * createRandom(time / DAY_MS)()));
    if (time >= start && time <= now && amount > 0) payments.push({ label: plan.label, time, amount });
  }
  return payments;
}

/** On the first of every month the agency pays what has come together. */
function payOut(
  booked: (Sale | Payment)[], minimum: number, start: number, now: number,
): Pick<Account, 'payouts' | 'balance'> {
  const entries = booked.toSorted((a, b) => a.time - b.time);
  const payouts: Payment[] = [];
  let next = 0;
  let balance = 0;
  const bookUntil = (time: number): void => {
    for (; next < entries.length && entries[next]!.time < time; next += 1) {
      balance = roundToCents(balance + entries[next]!.amount);
    }
  };
  for (let day = start; day <= now; day += DAY_MS) {
    if (new Date(day).getUTCDate() !== 1) continue;
    bookUntil(day);
    if (balance < minimum) continue;
    payouts.push({ label: 'Payout', time: day, amount: balance });
    balance = 0;
  }
  bookUntil(now + 1);
  return { payouts, balance };
}

/** A random number of events, `mean` of them on average. */
function countEvents(mean: number, random: Random): number {
  const limit = Math.exp(-mean);
  let count = 0;
  for (let left = random(); left > limit; left *= random()) count += 1;
  return count;
}

/** The first of the leading `count` ascending sums that is above the value. */
function findFirstAbove(sums: Float64Array, count: number, value: number): number {
  let [low, high] = [0, count - 1];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (sums[middle]! > value) high = middle;
    else low = middle + 1;
  }
  return low;
}

function hashText(text: string): number {
  return [...text].reduce((hash, character) => (hash * 31 + character.charCodeAt(0)) % 9973, 7);
}

function roundToCents(amount: number): number {
  return Math.round(amount * 100) / 100;
}
