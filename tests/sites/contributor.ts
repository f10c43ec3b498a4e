import type { AgencyId } from '../../app/src/shared/agencies.ts';
import { type Random, createRandom, pick } from '../support/random.ts';

/** One file, the same at every agency. */
export interface StockFile {
  id: number;
  fileName: string;
  title: string;
  keywords: string[];
  kind: 'photo' | 'illustration' | 'vector' | 'video';
  isGenerated: boolean;
  light: Light;
  width: number;
  height: number;
  durationMs: number | null;
  uploadedAt: number;
  submittedAt: number;
  reviewedAt: number;
  verdict: 'accepted' | 'rejected' | 'incomplete';
  /** How well it sells, from 0 to 1. */
  appeal: number;
}

export type Light = keyof typeof LIGHTS;
export type FileStage = 'uploaded' | 'inReview' | 'incomplete' | 'rejected' | 'online';

export interface Sale {
  file: StockFile;
  soldAt: number;
  license: 'subscription' | 'on_demand' | 'extended';
  /** US dollars; negative when the buyer got the money back. */
  amount: number;
}

export interface Payment {
  label: string;
  paidAt: number;
  amount: number;
}

/** What one agency has booked so far, newest first. */
export interface Account {
  sales: Sale[];
  /** Amounts that belong to no file. */
  payments: Payment[];
  payouts: Payment[];
  balance: number;
}

export interface Contributor {
  name: string;
  now: number;
  /** Newest first. */
  files: StockFile[];
  getAccount(agencyId: AgencyId): Account;
}

export interface ContributorOptions {
  seed?: number;
  /** The day of the first upload. */
  since?: string;
  now?: number;
  filesPerWeek?: number;
  /** How often a file sells in a year, on average. */
  salesPerFile?: number;
}

const DAY_MS = 24 * 60 * 60 * 1000;
const MINIMUM_PAYOUT = 25;

const SUBJECTS = [
  'Mountain range', 'Alpine valley', 'Forested hills', 'Snowy ridge', 'Desert dunes', 'Volcanic island', 'River valley',
  'Highland moor', 'Rocky canyon', 'Wooded slopes', 'Granite peaks', 'Coastal cliffs',
];
const MOODS = ['Calm', 'Misty', 'Wide', 'Lonely', 'Bright', 'Quiet', 'Windswept', 'Golden'];
const LIGHTS = { dawn: 'at dawn', noon: 'under a clear sky', sunset: 'at sunset', night: 'at night' };
const THEMES = [
  'nature', 'travel', 'landscape', 'background', 'outdoors', 'scenic', 'environment', 'tourism', 'season', 'horizon',
];
const SIZES = [[6000, 4000], [5472, 3648], [4000, 6000]] as const;

/**
 * An invented contributor. Every day is drawn from the seed by itself: asked again at a later `now`, the past is the same
 * and has gone on.
 */
export function createContributor({
  seed = 1, since = '2025-01-01', now = Date.now(), filesPerWeek = 5, salesPerFile = 4,
}: ContributorOptions = {}): Contributor {
  const start = Date.parse(since);
  const files: StockFile[] = [];
  forEachDay(seed, start, now, (day, random) => {
    const count = Math.floor((filesPerWeek / 7) * 2 * random() + random());
    for (let index = 0; index < count; index += 1) {
      files.push(createFile(files.length + 1, day + random() * DAY_MS, random));
    }
  });
  const uploaded = files.filter(file => file.uploadedAt <= now).sort((a, b) => b.uploadedAt - a.uploadedAt);

  const accounts = new Map<AgencyId, Account>();
  function getAccount(agencyId: AgencyId): Account {
    const account = accounts.get(agencyId) ?? createAccount(uploaded, seed + hashText(agencyId), start, now, salesPerFile);
    accounts.set(agencyId, account);
    return account;
  }

  return { name: 'Ada Example', now, files: uploaded, getAccount };
}

export function getStage(file: StockFile, now: number): FileStage {
  if (now < file.submittedAt) return 'uploaded';
  if (now < file.reviewedAt) return 'inReview';
  return file.verdict === 'accepted' ? 'online' : file.verdict;
}

function createFile(id: number, uploadedAt: number, random: Random): StockFile {
  const subject = pick(SUBJECTS, random);
  const mood = pick(MOODS, random);
  const light = pick(Object.keys(LIGHTS) as Light[], random);
  const kind = pick(['photo', 'photo', 'photo', 'photo', 'video', 'video', 'illustration', 'vector'] as const, random);
  const [width, height] = kind === 'video' ? [3840, 2160] : pick(SIZES, random);
  const extension = { photo: 'jpg', illustration: 'jpg', vector: 'ai', video: 'mov' }[kind];
  const submittedAt = uploadedAt + random() * 2 * DAY_MS;
  const chance = random();
  return {
    id,
    fileName: `${subject.toLowerCase().replaceAll(' ', '-')}-${String(id).padStart(5, '0')}.${extension}`,
    title: `${mood} ${subject.toLowerCase()} ${LIGHTS[light]}`,
    keywords: [...subject.toLowerCase().split(' '), mood.toLowerCase(), light, ...THEMES.filter(() => random() < 0.6)],
    kind,
    isGenerated: kind === 'illustration' && random() < 0.5,
    light,
    width,
    height,
    durationMs: kind === 'video' ? Math.round(6000 + random() * 24_000) : null,
    uploadedAt: Math.floor(uploadedAt),
    submittedAt,
    reviewedAt: submittedAt + (1 + random() * 9) * DAY_MS,
    verdict: chance < 0.85 ? 'accepted' : chance < 0.98 ? 'rejected' : 'incomplete',
    appeal: random() ** 3,
  };
}

function createAccount(files: StockFile[], seed: number, start: number, now: number, salesPerFile: number): Account {
  const sales = createSales(files, seed, start, now, salesPerFile).filter(({ soldAt }) => soldAt <= now);
  const payments = createPayments(files, start, now);
  sales.sort((a, b) => b.soldAt - a.soldAt);
  const { payouts, balance } = payOut([...sales.map(sale => ({ ...sale, paidAt: sale.soldAt })), ...payments], start, now);
  return { sales, payments: payments.reverse(), payouts: payouts.reverse(), balance };
}

function createSales(files: StockFile[], seed: number, start: number, now: number, salesPerFile: number): Sale[] {
  const accepted = files.filter(({ verdict }) => verdict === 'accepted').sort((a, b) => a.reviewedAt - b.reviewedAt);
  const sales: Sale[] = [];
  let online = 0;
  forEachDay(seed, start, now, (day, random) => {
    while (online < accepted.length && accepted[online]!.reviewedAt <= day) online += 1;
    const isWeekend = [0, 6].includes(new Date(day).getUTCDay());
    const count = Math.floor((salesPerFile / 365) * online * (isWeekend ? 0.5 : 1.2) * 2 * random() + random() * 0.99);
    for (let index = 0; index < count && online > 0; index += 1) {
      const candidates = Array.from({ length: 4 }, () => accepted[Math.floor(random() * online)]!);
      const file = candidates.reduce((best, each) => (each.appeal > best.appeal ? each : best));
      const sale = createSale(file, day + Math.floor(random() * 86_400) * 1000, random);
      sales.push(sale);
      const refundedAt = sale.soldAt + Math.ceil(random() * 20) * DAY_MS;
      if (random() < 0.01) sales.push({ ...sale, soldAt: refundedAt, amount: -sale.amount });
    }
  });
  return sales;
}

function createSale(file: StockFile, soldAt: number, random: Random): Sale {
  const chance = random();
  const license = chance < 0.75 ? 'subscription' : chance < 0.985 ? 'on_demand' : 'extended';
  const price = { subscription: 0.33 + random() * 0.66, on_demand: 0.99 + random() * 2.3, extended: 26.4 }[license];
  return { file, soldAt, license, amount: roundToCents(file.kind === 'video' ? price * 8 : price) };
}

/** Some of them are alike, as on a real statement. */
function createPayments(files: StockFile[], start: number, now: number): Payment[] {
  const payments: Payment[] = [];
  const firstYear = new Date(start).getUTCFullYear();
  for (let year = firstYear; year <= new Date(now).getUTCFullYear(); year += 1) {
    const add = (label: string, month: number, day: number, perFile: number): void => {
      const paidAt = Date.UTC(year, month - 1, day, 12);
      const online = files.filter(file => file.reviewedAt <= paidAt && file.verdict === 'accepted').length;
      const amount = roundToCents(online * perFile);
      if (paidAt <= now && amount > 0) payments.push({ label, paidAt, amount });
    };
    add('Free Collection', 2, 5, 0.05);
    add('Content Licensing Payment', 3, 20, 0.04);
    add('Content Licensing Payment', 3, 20, 0.04);
    add('Free Collection', 8, 5, 0.05);
    add('Firefly Contributor Bonus', 9, 12, 0.21);
  }
  return payments;
}

/** On the first of every month the agency pays what has come together. */
function payOut(
  booked: Omit<Payment, 'label'>[], start: number, now: number,
): Pick<Account, 'payouts' | 'balance'> {
  const entries = [...booked].sort((a, b) => a.paidAt - b.paidAt);
  const payouts: Payment[] = [];
  let next = 0;
  let balance = 0;
  const bookUntil = (time: number): void => {
    for (; next < entries.length && entries[next]!.paidAt < time; next += 1) {
      balance = roundToCents(balance + entries[next]!.amount);
    }
  };
  forEachDay(0, start, now, day => {
    if (new Date(day).getUTCDate() !== 1) return;
    bookUntil(day);
    if (balance < MINIMUM_PAYOUT) return;
    payouts.push({ label: 'Payout', paidAt: day, amount: balance });
    balance = 0;
  });
  bookUntil(now + 1);
  return { payouts, balance };
}

function forEachDay(seed: number, start: number, now: number, visit: (day: number, random: Random) => void): void {
  for (let day = start; day <= now; day += DAY_MS) visit(day, createRandom(seed * 100_003 + day / DAY_MS));
}

function hashText(text: string): number {
  return [...text].reduce((hash, character) => (hash * 31 + character.charCodeAt(0)) % 9973, 7);
}

function roundToCents(amount: number): number {
  return Math.round(amount * 100) / 100;
}
