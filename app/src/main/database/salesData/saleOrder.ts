import type { Database } from 'better-sqlite3';
import { NONE, placeIds } from './columns.ts';
import type { SalesData } from './data.ts';

// The subquery only follows the index of the times.
const SELECT_TIMED = `
  SELECT json_group_array(id)
  FROM (SELECT id FROM earnings WHERE sale_timestamp > '' ORDER BY sale_timestamp, id)`;

/**
 * The rows of all sales that have a day, oldest first, and those of one time in the order in which they were stored.
 * Where an agency tells the day only, its sales stand before those that have a time on that day.
 */
export function getSaleOrder(db: Database, data: SalesData): Int32Array {
  return data.keep(getSaleOrder, () => {
    const stored = placeIds(data.sales.id);
    const timedIds = JSON.parse(db.prepare<[], string>(SELECT_TIMED).pluck().get()!) as number[];
    const timed = Int32Array.from(timedIds, id => stored[id] ?? NONE);
    // Two slots for each day, the second for sales with a time: to sort a million of them by comparing takes far longer.
    const slots = new Int32Array(data.sales.count);
    for (let sale = 0; sale < slots.length; sale += 1) slots[sale] = 2 * data.sales.day[sale]!;
    for (const sale of timed) slots[sale]! += 1;

    const starts = new Int32Array(slots.reduce((last, slot) => Math.max(last, slot), 0) + 2);
    for (const slot of slots) if (slot >= 0) starts[slot + 1]! += 1;
    for (let slot = 1; slot < starts.length; slot += 1) starts[slot]! += starts[slot - 1]!;
    const sorted = new Int32Array(starts.at(-1)!);
    const add = (sale: number) => {
      sorted[starts[slots[sale]!]!] = sale;
      starts[slots[sale]!]! += 1;
    };
    for (const sale of stored) if (sale !== NONE && slots[sale]! >= 0 && slots[sale]! % 2 === 0) add(sale);
    for (const sale of timed) if (slots[sale]! >= 0) add(sale);
    return sorted;
  });
}
