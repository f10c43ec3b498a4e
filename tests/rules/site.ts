import type { RawEarningsTransaction } from '../../app/src/main/database/records.ts';
import { createConnectionError, SessionError, SiteError } from '../../app/src/main/scraper/pages/siteError.ts';
import { DAY_MS, formatUtcDate } from '../../app/src/shared/calendar.ts';
import { pick, type Random } from '../support/random.ts';

/** How a site can be asked: for ranges of days, for the days of a month, for a month's statement, or for its latest sales. */
export type Way = 'ranges' | 'days' | 'statements' | 'list';

export const TROUBLES = [
  // What is asked for is refused, or doesn't come in time, now and then or always; or the site ends the session.
  'refusals', 'timeouts', 'outage', 'logouts',
  // Some sales are counted and not listed. All comes twice. Some rows can't be read, or most of them.
  'unlisted', 'repetitions', 'unreadable', 'changed',
] as const;
/** Without a word, the site leaves out all sales, some, or those of the last day. */
export const SILENT_TROUBLES = ['empty', 'half', 'yesterday'] as const;
export type Trouble = (typeof TROUBLES | typeof SILENT_TROUBLES)[number];

/** One sale for as long as the site shows it like this. A correction is another one. */
export interface SiteSale {
  record: RawEarningsTransaction;
  /** What it is, whatever the site calls it. */
  title: string;
  time: number;
  day: string;
  /** The site's days can begin at another hour than ours. */
  siteDay: string;
  /** The month of the statement on which it stands, where the site has statements. */
  statement: string | null;
  shownFrom: number;
  shownUntil: number;
  /** Where it stands in a list; mostly its time. */
  position: number;
  /** It has been corrected onto another day, or will be. */
  isMoved: boolean;
}

export interface Row {
  sale: SiteSale;
  isReadable: boolean;
  /** What can be read of an unreadable row. */
  day: string | null;
  file: string | null;
}

export interface Page {
  rows: Row[];
  /** The site counts them, and doesn't list them. */
  unlisted: SiteSale[];
}

interface Plan {
  way: Way;
  random: Random;
  /** The time of the first sale, of the first update, of the last change of a sale, and of the end. */
  from: number;
  start: number;
  lastChange: number;
  end: number;
}

export type Site = ReturnType<typeof createSite>;

/** Each file has a price of its own, so that the sum of a day tells whether another one was sold. Payments have no file. */
const PRICES = { 101: 1, 102: 1.31, 103: 1.77, '': 2.13, __bonus__: 2.39 };
const AMOUNTS = [0.25, 0.33, 1.2];
/** The database finds a list of payments by their keys. */
const PAYMENT_KEY = 'shutterstock-other-payment:';
/** Sales come late and change within these days: later reads look no further back. */
const DAYS_OF_CHANGES = 4;
const STATEMENT_DAYS_OF_CHANGES = 30;
/** On this day, the statement of the month before is out. */
const STATEMENT_DAY = 14;
/** After so many days, a sale is no longer among the newest that a site is asked for. */
const OLDEST_DAYS = 75;
const MANY_ROWS = 10;
/** For so long, and once, the site leaves out a sale without a word. */
const LEFT_OUT_MS = 6 * DAY_MS;
const PAGE_MS = 2000;
const TIMEOUT_MS = 60_000;

export function createSite(plan: Plan) {
  const { way, random } = plan;
  // They stand in a list of their own.
  const hasPayments = way === 'ranges' && random() < 0.3;
  const sales = inventSales(plan, hasPayments);
  const oldest = getPlace(sales[0]!);
  /** Since when sales were left out, by their times. */
  const leftOutSince = new Map<number, number>();
  const site = {
    way, sales, hasPayments,
    now: plan.from,
    trouble: new Set<Trouble>(),
    /** A page was shown on which most of many rows can't be read. */
    hasChanged: false,
    /** An answer has shown some sales and left out others that are there, without a word or with one. */
    hasLeftOut: false,
    /** A list shows only so many of the latest sales. */
    listed: way === 'list' && random() < 0.5 ? Math.ceil(sales.length * 0.7) : Infinity,
    /** What the site can never show: a day, or a statement; or some of the rows. */
    lostPlace: random() < 0.3 ? findLostPlace() : null,
    hasLostRows: random() < 0.1,
    /** The times of the sales that were stored once. */
    known: new Set<number>(),
    /** All sales were read once, and are asked for again a week later. */
    isImported: false,
    /** How many pages the site was asked for. */
    questions: 0,
    listSales, cut, isLost, open, show, getLatestStatement,
  };
  return site;

  /** Where a site is asked for months or statements, it shows at least the newest. */
  function findLostPlace(): string | null {
    if (way === 'ranges') return getPlace(pick(sales.filter(({ time }) => time < plan.lastChange), random));
    return way !== 'list' && oldest < toDay(plan.start - OLDEST_DAYS * DAY_MS) ? oldest : null;
  }

  function listSales(time = site.now): SiteSale[] {
    return sales.filter(({ shownFrom, shownUntil }) => shownFrom <= time && time < shownUntil);
  }

  function cut(current: SiteSale[]): SiteSale[] {
    return way === 'list' ? current.sort((a, b) => b.position - a.position).slice(0, site.listed) : current;
  }

  function isLost(sale: SiteSale): boolean {
    return getPlace(sale) === site.lostPlace || (site.hasLostRows && sale.time % 20 === 0);
  }

  /** Every page can fail. */
  function open(isLostPage = false): void {
    const { trouble } = site;
    site.questions += 1;
    site.now += PAGE_MS;
    if (trouble.has('logouts') && random() < 0.3) throw new SessionError('Site', 'sales');
    if (trouble.has('timeouts') && random() < 0.5) {
      site.now += TIMEOUT_MS;
      throw createConnectionError('Site', 'ERR_TIMED_OUT');
    }
    const isRefused = isLostPage || trouble.has('outage') || (trouble.has('refusals') && random() < 0.4);
    if (isRefused) throw new SiteError('Site: an error page', { status: 500 });
  }

  function show(isAsked: (sale: SiteSale) => boolean): Page {
    const { now, trouble } = site;
    open(way !== 'days' && site.lostPlace !== null && listSales().some(sale => getPlace(sale) === site.lostPlace && isAsked(sale)));
    const all = cut(listSales(trouble.has('yesterday') ? now - DAY_MS : now)).filter(isAsked);
    // Where any sale is shown, nobody could miss one that was never stored and is older than what each update reads, or that
    // comes back on another day.
    const isEmpty = trouble.has('empty') && listSales().every(mayLeaveOut);
    const leftOut = new Set(all.filter(sale => mayLeaveOut(sale) && (isEmpty || isMissed(sale))));
    const rows = all.filter(sale => !leftOut.has(sale)).map(toRow);
    site.hasLeftOut ||= leftOut.size > 0 && leftOut.size < all.length;
    const unreadable = rows.filter(({ isReadable }) => !isReadable).length;
    site.hasChanged ||= (way === 'ranges' || way === 'statements') && rows.length >= MANY_ROWS && unreadable > rows.length / 2;
    return { rows, unlisted: trouble.has('unlisted') && !trouble.has('empty') ? [...leftOut] : [] };
  }

  function mayLeaveOut(sale: SiteSale): boolean {
    const { now, trouble } = site;
    const isChosen = (trouble.has('half') || trouble.has('unlisted')) && sale.time % 7 < 3;
    if (!isChosen && !trouble.has('empty')) return false;
    if (!leftOutSince.has(sale.time)) leftOutSince.set(sale.time, now);
    return now < leftOutSince.get(sale.time)! + LEFT_OUT_MS;
  }

  function isMissed({ time, statement, isMoved }: SiteSale): boolean {
    if (isMoved) return false;
    return !site.isImported || site.known.has(time) || site.now < (statement ? getIssueTime(statement) : time) + LEFT_OUT_MS;
  }

  function toRow(sale: SiteSale): Row {
    const readable = site.trouble.has('changed') ? 1 : site.trouble.has('unreadable') ? 8 : 10;
    return {
      sale,
      isReadable: sale.time % 10 < readable && !(site.hasLostRows && isLost(sale)),
      day: sale.time % 3 === 0 ? null : sale.day,
      file: sale.time % 3 === 1 ? null : String(sale.record.sourceAssetId),
    };
  }

  function getLatestStatement(): string {
    const date = new Date(site.now);
    return toMonth(Date.UTC(date.getUTCFullYear(), date.getUTCMonth() - (date.getUTCDate() >= STATEMENT_DAY ? 1 : 2)));
  }
}

/** Some sales come late, some are corrected or withdrawn, and once all of them can be renamed. */
function inventSales({ way, random, from, lastChange, end }: Plan, hasPayments: boolean): SiteSale[] {
  const perDay = 0.3 + random();
  const longest = (way === 'statements' ? STATEMENT_DAYS_OF_CHANGES : DAYS_OF_CHANGES) * DAY_MS;
  const renamedAt = random() < 0.3 ? from + random() * (lastChange - from) : Infinity;
  const lateMs = way === 'ranges' ? pick([0, 5, 8], random) * DAY_MS / 24 : 0;
  const sales: SiteSale[] = [];
  for (let time = from; time < end; time += Math.ceil(-Math.log(1 - random()) * DAY_MS / perDay)) {
    const statement = way === 'statements' ? getStatement(time, random() < 0.15) : null;
    const start = statement?.issuedAt ?? time;
    const shownFrom = start + random() * (random() < 0.2 ? longest : DAY_MS / 24);
    const [name, price] = pick(Object.entries(PRICES), random);
    const isPayment = name === '__bonus__' && hasPayments;
    const file = way === 'ranges' && name === '__bonus__' && !hasPayments ? '' : name;
    const lowerMs = random() < 0.05 ? random() * 6 * DAY_MS : 0;
    let version: { id: string; amount: number; bookedAt: number } | null = {
      id: `${isPayment ? PAYMENT_KEY : ''}${sales.length}`, amount: pick(AMOUNTS, random) * price, bookedAt: isPayment ? time - DAY_MS : time,
    };
    let versionFrom = shownFrom;
    const show = (shownUntil: number) => {
      if (!version || shownUntil <= versionFrom) return;
      const { id, amount, bookedAt } = version;
      const day = toDay(bookedAt);
      const record = {
        transactionKey: id, saleDate: way === 'ranges' ? new Date(bookedAt).toISOString() : day, sourceAssetId: file, earnings: amount, currencyCode: 'USD',
        ...(statement && { royaltyMonth: statement.month }),
      };
      sales.push({
        record, title: nameRecord(record), time, day, siteDay: toDay(bookedAt - lateMs), statement: statement?.month ?? null,
        shownFrom: versionFrom, shownUntil, position: bookedAt - lowerMs, isMoved,
      });
      versionFrom = shownUntil;
    };
    const corrected = version.amount + 1;
    const correctedAt = random() < 0.1 ? shownFrom + random() * (start + longest - shownFrom) : Infinity;
    const changedAt = correctedAt < lastChange ? correctedAt : Infinity;
    // Where only sums of days are compared, they need not tell.
    const isMoved = changedAt < Infinity && way !== 'days' && random() < 0.25;
    const change = isMoved ? () => ({ ...version!, bookedAt: time - DAY_MS }) : pick([
      // The same sale with another amount; a new one in its place; none.
      () => ({ ...version!, amount: corrected }), () => ({ ...version!, id: `${version!.id} corrected`, amount: corrected }), () => null,
    ], random);
    const changes: [at: number, change: () => typeof version][] = [
      [changedAt, change],
      // The day of a payment depends on where the contributor is.
      [renamedAt, () => version && {
        ...version, id: `${version.id} renamed`, bookedAt: isPayment ? time : version.bookedAt,
      }],
    ];
    for (const [at, alter] of changes.sort(([a], [b]) => a - b)) {
      if (at === Infinity) continue;
      show(at);
      version = alter();
    }
    show(Infinity);
  }
  return sales;
}

function getStatement(time: number, isLate: boolean): { month: string; issuedAt: number } {
  const date = new Date(time);
  const month = toMonth(Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + (isLate ? 1 : 0)));
  return { month, issuedAt: getIssueTime(month) };
}

function getIssueTime(statement: string): number {
  const [year, month] = statement.split('-').map(Number) as [number, number];
  return Date.UTC(year, month, STATEMENT_DAY);
}

export function getPlace({ statement, day }: SiteSale): string {
  return statement ?? day;
}

export function nameRecord({ royaltyMonth, saleDate, sourceAssetId, earnings }: RawEarningsTransaction): string {
  return `${royaltyMonth ?? saleDate} ${sourceAssetId} ${earnings}`;
}

export function toDay(time: number): string {
  return formatUtcDate(new Date(time));
}

function toMonth(time: number): string {
  return toDay(time).slice(0, 'YYYY-MM'.length);
}
