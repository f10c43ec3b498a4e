import type { Database } from 'better-sqlite3';

import type { Clock } from '../../app/src/main/common/clock.ts';
import { createSalesStore, type SalesStore } from '../../app/src/main/database/assetDb/salesStore.ts';
import type {
  LackingNote, RawEarningsTransaction, ReadStretch, Sale, StoredSale,
} from '../../app/src/main/database/records.ts';
import { isWithin } from '../../app/src/main/scraper/sales/answers.ts';
import { addDays } from '../../app/src/shared/calendar.ts';
import { setSystemTime } from '../support/systemTime.ts';

/** A store whose sales can be compared with the books of the site. */
export interface LifeStore {
  store: SalesStore;
  listStored(): RawEarningsTransaction[];
  /** Called before each update. With `steps`, the program ends before that many of its writes. */
  beginUpdate?(steps: number | null): void;
}

const TABLES = ['earnings', 'earnings_sync_state', 'agency_lacking', 'agency_run_state'];

/** What a program that was killed fails with, for whoever still waits for it. */
export class KilledError extends Error {
  readonly code = 'SQLITE_KILLED';
}

/** Keeps in memory what the database does. */
export function createMemoryStore(clock: Clock): LifeStore {
  const records = new Map<string, RawEarningsTransaction>();
  const sales = new Map<string, StoredSale>();
  const state = { initialImportComplete: false, lastEarningsSync: null as string | null, readStretches: [] as ReadStretch[] };
  let notes: readonly LackingNote[] = [];
  const getNow = () => new Date(clock.now()).toISOString();

  const store: SalesStore = {
    getSyncState: async () => {
      let latestSaleDate = '';
      for (const { saleDate } of records.values()) if (String(saleDate) > latestSaleDate) latestSaleDate = String(saleDate);
      const readStretches = state.initialImportComplete ? [] : state.readStretches;
      return { ...state, readStretches, latestSaleDate: latestSaleDate || null, earliestAssetCreationDate: null };
    },
    reopenImport: () => void (state.initialImportComplete = false),
    getNotes: () => [...notes],
    setNotes: changed => void (notes = changed),
    describe,
    find: async (read, days) => {
      const all = [...sales.values()];
      if (typeof read === 'string') return all.filter(({ place }) => place === read);
      const around = { startDate: addDays(read.startDate, -1), endDate: addDays(read.endDate, 1) };
      return all.filter(({ place }) => isWithin(place!, around) || days.includes(place!));
    },
    findDoubtful: () => {
      const missing = [...sales.values()].filter(sale => sale.missingSince);
      return [...new Map(missing.map(({ list, place }) => [`${list} ${place}`, { kind: list, what: place! }])).values()];
    },
    saveItems: async () => {},
    save: async changes => {
      const now = getNow();
      for (const record of changes.sales) {
        const sale = describe(record);
        records.set(sale.key, record);
        const stored = sales.get(sale.key);
        if (stored) Object.assign(stored, sale, { lastSeenAt: now, missingSince: null });
        else sales.set(sale.key, { ...sale, firstSeenAt: now, lastSeenAt: now, missingSince: null });
      }
      for (const key of changes.gone.keys()) {
        sales.delete(key);
        records.delete(key);
      }
      for (const [key, since] of changes.missing) if (sales.has(key)) sales.get(key)!.missingSince = since;
      notes = changes.notes;
      if (changes.stretch) state.readStretches.push(changes.stretch);
    },
    complete: ending => {
      if (ending.isImportComplete) state.initialImportComplete = true;
      if (ending.readUntil) state.lastEarningsSync = ending.readUntil;
      notes = ending.notes;
    },
  };
  return { store, listStored: () => [...records.values()] };
}

/** The application's own tables, emptied for a new life. */
export function createDatabaseStore(db: Database, clock: Clock, hasStatements: boolean): LifeStore {
  const agencyId = hasStatements ? 'getty' : 'shutterstock';
  for (const table of TABLES) db.exec(`DELETE FROM ${table}`);
  let stepsLeft = Infinity;
  const exec = Object.getPrototypeOf(db).exec as Database['exec'];
  // Each transaction has two steps: killed before its begin or its end, it leaves nothing.
  db.exec = sql => {
    if (/^(BEGIN|COMMIT)/.test(sql)) stepsLeft -= 1;
    if (stepsLeft < 0 && sql !== 'ROLLBACK') throw new KilledError('killed');
    return exec.call(db, sql);
  };
  const listStored = db.prepare<[], string>('SELECT raw_json FROM earnings').pluck();
  return {
    store: createSalesStore(db, agencyId, hasStatements ? sale => String(sale.royaltyMonth) : undefined),
    listStored: () => listStored.all().map(text => JSON.parse(text) as RawEarningsTransaction),
    beginUpdate: steps => {
      setSystemTime(clock.now());
      stepsLeft = steps ?? Infinity;
    },
  };
}

function describe({ transactionKey, royaltyMonth, saleDate, sourceAssetId, earnings, isBelowItsDay }: RawEarningsTransaction): Sale {
  const file = String(sourceAssetId);
  const isPayment = file.startsWith('__');
  const time = String(saleDate);
  const hasTime = time.includes('T');
  return {
    key: String(transactionKey), place: String(royaltyMonth ?? time.slice(0, 'YYYY-MM-DD'.length)), file,
    list: isPayment ? 'payments' : 'sales', isOutOfOrder: Boolean(isBelowItsDay),
    identity: !hasTime ? null : isPayment ? String(earnings) : `${file} ${time}`,
  };
}
