import assert from 'node:assert/strict';
import { test } from 'node:test';

import { getMonthNumber } from '../../../shared/calendar.ts';
import type { EarningsSyncState } from '../../database/records.ts';
import { buildEarningsPeriods } from './earningsPeriods.ts';
import { type ExportForm, readExportState, readAnswer } from './exportPage.ts';
import { accountSite } from './sites.ts';

const form = { years: [2026, 2025, 2019], latestMonth: getMonthNumber('2026-06') };
const later = { initialImportComplete: true };
const readAt = '2026-07-15T10:00:00.000Z';

for (const [title, state, expected] of [
  ['a first import reads everything that the form offers', {}, ['2019-01', '2026-06', 90]],
  [
    'an interrupted one goes on',
    { readStretches: [{ startDate: '2019-01-01', endDate: '2026-04-30', readAt }] }, ['2026-05', '2026-06', 2],
  ],
  ['two months before the last read', { ...later, lastEarningsSync: '2026-07-20T08:00Z' }, ['2026-05', '2026-06', 2]],
  ['after a long pause, more', { ...later, lastEarningsSync: '2026-01-05T10:00:00.000Z' }, ['2025-11', '2026-06', 8]],
  ['the last sale counts when no read is known', { ...later, latestSaleDate: '2026-02-14' }, ['2025-12', '2026-06', 7]],
  ['with neither, the last two months', later, ['2026-05', '2026-06', 2]],
  ['never before the first year', { ...later, latestSaleDate: '2011-02-14' }, ['2019-01', '2026-06', 90]],
] as [string, Partial<EarningsSyncState>, unknown][]) {
  test(`statements to read: ${title}`, () => {
    const months = buildEarningsPeriods(form, state);
    assert.deepEqual([months[0], months.at(-1), months.length], expected);
  });
}

test('the form counts when its lists are filled, and every contract is one to ask for', () => {
  const lists: ExportForm = {
    reportTypes: ['', 'monthly'], years: ['', '2026'], months: ['', '1', '13'], contractIds: ['', '88', '89'],
    selectedYear: '2026',
  };
  assert.deepEqual(readExportState(lists), { years: [2026], latestMonth: getMonthNumber('2026-01'), contractIds: ['88', '89'] });
  assert.deepEqual(readExportState({ ...lists, contractIds: [''] })!.contractIds, ['']);
  // The page can keep the year that was chosen while a new one joins the list.
  for (const other of [{ months: ['', '0'] }, { years: ['2027', '2026'] }]) assert.equal(readExportState({ ...lists, ...other })!.latestMonth, null);
  for (const empty of [{ reportTypes: [''] }, { months: ['June'] }, { selectedYear: '' }]) {
    assert.equal(readExportState({ ...lists, ...empty }), null);
  }
});

for (const [path, status, text, outcome] of [
  ['/Reports/Royalties', 200, '\uFEFFName\tContact ID\tContract ID\r\n', 'a statement'],
  ['/Reports/Royalties', 200, '<!doctype html><p>No royalties', 'a month without one'],
  ['/Reports/Royalties', 404, '<!doctype html>', 'a month without one'],
  ['/Reports/NoData', 200, '\t<!doctype html><p>No royalties', 'a month without one'],
  ['/Reports/Royalties', 200, 'No royalties.\r\nPlease choose another month.', 'a month without one'],
  ['/Account/LogIn', 200, '<!doctype html>', /ended the session/],
  ['/Reports/Royalties', 200, '<input name="p" type="password">', /ended the session/],
  ['/Reports/Royalties', 200, 'Naam\tContact-ID\tContract-ID\r\n', /expected page structure not found/],
  ['/Reports/Royalties', 200, '"Name","Contact ID","Contract ID"\r\n', /expected page structure not found/],
  ['/Reports/Royalties', 200, '%PDF-1.7\r\n', /expected page structure not found/],
  ['/Reports/Royalties', 500, 'Sorry', /status 500/],
] as const) {
  test(`the answer ${status} ${JSON.stringify(text)} at ${path} is ${outcome}`, () => {
    const read = () => readAnswer({ status, address: accountSite.origin + path, text }, 'statement');
    if (outcome instanceof RegExp) return assert.throws(read, outcome);
    assert.equal(read(), outcome === 'a statement' ? text : '');
  });
}
