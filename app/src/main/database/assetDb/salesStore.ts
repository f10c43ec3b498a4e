import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Database } from 'better-sqlite3';

import { addDays } from '../../../shared/calendar.ts';
import { raiseFiguresVersion } from '../figuresVersion.ts';
import { normalizeDateOnly, normalizeExplicitTimestamp } from '../normalization/earnings/normalizer/dates.ts';
import { getAssetId, getOriginalCurrency, getOriginalEarningsAmount, getTransactionType } from '../normalization/earnings/normalizer/fields.ts';
import type {
  DateRange, EarningsSyncState, Lacking, LackingKind, LackingNote, RawAssetRecord, RawEarningsTransaction, ReadStretch,
  Sale, SalesList, StoredSale, Verdict,
} from '../records.ts';
import { saveAssets } from './assetsStore.ts';
import {
  getEarningsSyncState, getKeys, markEarningsSyncComplete, markInitialEarningsImportComplete, reopenEarningsImport, saveEarnings,
} from './earningsStore.ts';
import { createEarningsTransactionKey, parseRecord, toRecord, toText } from './helpers.ts';
import { getLackingNotes, replaceLackingNotes } from './lackingNotes.ts';
import { LATEST_STATEMENT, setRunState } from './runState.ts';
import { addReadStretch } from './salesStretches.ts';
import { saveInSlices } from './slices.ts';
import { inTransaction } from './transaction.ts';

/** What a read of an agency's sales finds stored, and what it changes there. */
export interface SalesStore {
  getSyncState(): Promise<EarningsSyncState>;
  /** The next read is a first import again. */
  reopenImport(): void;
  getNotes(): LackingNote[];
  setNotes(notes: readonly LackingNote[]): void;
  describe(sale: RawEarningsTransaction): Sale;
  /** The stored sales of these days or of the statement of this month, and those of further days; only of these lists. */
  find(read: DateRange | string, days: readonly string[], lists?: readonly SalesList[]): Promise<StoredSale[]>;
  /** Where sales are missing: days, or months of statements. */
  findDoubtful(): Lacking[];
  saveItems(items: readonly RawAssetRecord[]): Promise<void>;
  save(changes: SalesChanges): Promise<void>;
  complete(ending: SalesEnding): void;
}

export interface SalesChanges extends Verdict {
  sales: readonly RawEarningsTransaction[];
  notes: readonly LackingNote[];
  /** The days that an unfinished first import has read now. */
  stretch: ReadStretch | null;
}

export interface SalesEnding {
  isImportComplete: boolean;
  /** From this time on, the next read has to look for sales; null to leave it as it is. */
  readUntil: string | null;
  latestStatement?: string | undefined;
  notes: readonly LackingNote[];
}

interface EarningsRow {
  transaction_key: string;
  raw_json: string;
  first_seen_at: string;
  last_seen_at: string;
  missing_since: string | null;
}

/** More sales are saved a slice at a time. If the program ends in between, they are read again: the notes come last. */
const MOST_AT_ONCE = 500;

/** The notes that belong to sales. */
export const SALES_NOTES: readonly LackingKind[] = ['sales', 'payments', 'adjustments', 'lookBack', 'amounts', 'history'];

// Two statements name their index: SQLite prefers one that has the agency first, and would read all of its sales.
const SELECT_SALES = `
  SELECT transaction_key, raw_json, first_seen_at, last_seen_at, missing_since FROM earnings`;
const SELECT_OF_DAYS = `${SELECT_SALES} WHERE agency_id = @agencyId AND sale_date >= @startDate AND sale_date < @nextDay`;
// In these words, the index of the statements serves both.
const OF_STATEMENTS = "agency_id = 'getty' AND json_valid(raw_json)";
const SELECT_STATEMENTS = `
  SELECT DISTINCT raw_json ->> 'royaltyMonth' FROM earnings INDEXED BY idx_earnings_statement WHERE ${OF_STATEMENTS}`;
const SELECT_OF_STATEMENT = `${SELECT_SALES} WHERE ${OF_STATEMENTS} AND raw_json ->> 'royaltyMonth' = ?`;
const SELECT_BY_KEY = `${SELECT_SALES} WHERE agency_id = ? AND transaction_key GLOB ?`;
const SELECT_MISSING = `${SELECT_SALES} INDEXED BY idx_earnings_missing WHERE agency_id = ? AND missing_since IS NOT NULL`;

const DELETE_SALE = 'DELETE FROM earnings WHERE agency_id = ? AND transaction_key = ?';
const SET_MISSING = 'UPDATE earnings SET missing_since = ? WHERE agency_id = ? AND transaction_key = ?';

/** `getStatement`: for an agency whose sales come in statements, the month (YYYY-MM) of that on which a sale stands. */
export function createSalesStore(
  db: Database, agencyId: string, getStatement?: (sale: RawEarningsTransaction) => string | null,
): SalesStore {
  const getNotes = () => getLackingNotes(db, agencyId, SALES_NOTES);
  const setNotes = (notes: readonly LackingNote[]) => replaceLackingNotes(db, agencyId, getNotes(), notes);

  function describe(sale: RawEarningsTransaction): Sale {
    const file = getAssetId(agencyId, sale) ?? '';
    const isAdjustment = getTransactionType(agencyId, sale) === 'adjustment';
    const list = isAdjustment ? 'adjustments' : file.startsWith('__') ? 'payments' : 'sales';
    const day = normalizeDateOnly(sale.saleDate ?? sale.created);
    const common = { key: createEarningsTransactionKey(sale), file, list, isOutOfOrder: Boolean(sale.isBelowItsDay) } as const;
    if (getStatement) {
      const place = getStatement(sale);
      const statement = `${list} ${toText(toRecord(sale.sourceRow)['Contract ID'])}`;
      return { ...common, place, statement, identity: `${place} ${file} ${day}` };
    }
    const time = normalizeExplicitTimestamp(sale.saleDate ?? sale.created);
    // While the user travels, a payment can come under another name and day. A file that is deleted can lose its id and its name, but its
    // sale keeps the receipt. The time tells it from a refund.
    const identity = time && (list === 'payments' ? nameAmount(agencyId, sale) : `${toText(sale.receipt_id) || file} ${time}`);
    return { ...common, place: day, identity };
  }

  function toStoredSale(row: EarningsRow): StoredSale {
    return {
      ...describe(parseRecord(row.raw_json)),
      key: row.transaction_key,
      firstSeenAt: row.first_seen_at,
      lastSeenAt: row.last_seen_at,
      missingSince: row.missing_since,
    };
  }

  async function find(read: DateRange | string, days: readonly string[], lists?: readonly SalesList[]): Promise<StoredSale[]> {
    if (typeof read === 'string') {
      const texts = db.prepare<[], string>(SELECT_STATEMENTS).pluck().all();
      return texts.filter(royaltyMonth => getStatement!({ royaltyMonth }) === read)
        .flatMap(text => db.prepare<[string], EarningsRow>(SELECT_OF_STATEMENT).all(text).map(toStoredSale));
    }
    const [list] = lists ?? [];
    if (lists?.length === 1 && list !== 'sales') {
      return db.prepare<[string, string], EarningsRow>(SELECT_BY_KEY).all(agencyId, getKeys(agencyId, list!)).map(toStoredSale);
    }
    const select = db.prepare<[object], EarningsRow>(SELECT_OF_DAYS);
    // Until a sale is normalised, the store has its day in UTC.
    const [startDate, nextDay] = [addDays(read.startDate, -1), addDays(read.endDate, 2)];
    const ranges = days.filter(day => day < startDate || day >= nextDay).map(day => ({ startDate: day, nextDay: addDays(day, 1) }));
    for (let day = startDate; day < nextDay; day = addDays(day, 7)) {
      ranges.push({ startDate: day, nextDay: [addDays(day, 7), nextDay].sort()[0]! });
    }
    const found: StoredSale[][] = [];
    // A year can have a hundred thousand sales: other work has its turn after each week.
    for (const range of ranges) {
      found.push(select.all({ agencyId, ...range }).map(toStoredSale));
      await nextTurn();
    }
    return found.flat();
  }

  function findDoubtful(): Lacking[] {
    const places = db.prepare<[string], EarningsRow>(SELECT_MISSING).all(agencyId).map(toStoredSale);
    const named = new Map(places.map(({ list, place }) => [`${list} ${place}`, { kind: list, what: place! }]));
    return [...named.values()];
  }

  async function save({ sales, notes, stretch, gone, missing }: SalesChanges): Promise<void> {
    const isLong = stretch !== null || sales.length > MOST_AT_ONCE;
    if (isLong) await saveInSlices(db, sales, slice => saveEarnings(agencyId, slice));
    inTransaction(db, () => {
      if (!isLong) saveEarnings(agencyId, sales);
      const remove = db.prepare(DELETE_SALE);
      for (const key of gone.keys()) remove.run(agencyId, key);
      for (const [key, since] of missing) db.prepare(SET_MISSING).run(since, agencyId, key);
      setNotes(notes);
      if (stretch) addReadStretch(db, agencyId, stretch);
      if (gone.size > 0) raiseFiguresVersion(db, 'sales');
    });
  }

  function complete({ isImportComplete, readUntil, latestStatement, notes }: SalesEnding): void {
    inTransaction(db, () => {
      if (latestStatement) setRunState(db, agencyId, LATEST_STATEMENT, latestStatement);
      if (isImportComplete) markInitialEarningsImportComplete(agencyId);
      if (readUntil) markEarningsSyncComplete(agencyId, readUntil);
      setNotes(notes);
    });
  }

  return {
    getSyncState: () => getEarningsSyncState(agencyId),
    reopenImport: () => reopenEarningsImport(agencyId),
    getNotes, setNotes, describe, find, findDoubtful, save, complete,
    saveItems: async items => saveAssets(agencyId, items),
  };
}

function nameAmount(agencyId: string, sale: RawEarningsTransaction): string {
  return `${getOriginalEarningsAmount(agencyId, sale)} ${getOriginalCurrency(agencyId, sale)}`;
}
