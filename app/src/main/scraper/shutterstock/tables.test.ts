import assert from 'node:assert/strict';
import { test } from 'node:test';

import { createTestClock } from '../../common/testClock.ts';
import { createTestPage, toAnswers } from '../pages/testPage.ts';
import { createTableReader, type TableView } from './tables.ts';
import { createItemRow } from './testEarningsPage.ts';

/** A page that another one follows, for as long as it has to stay. */
const stays = (file: string): [string, boolean, boolean][] => Array(25).fill([file, true, true]);

/** Reads two tables, which are whole with so many rows, of a page whose looks show these items. A last look stays. */
async function readTables(
  looks: [file: string, isWanted?: boolean, hasNextPage?: boolean][], rowCount: number, acceptsOldRows = false,
): Promise<string[]> {
  const shown = new Set<string>();
  const showTable = () => {
    const [file, isWanted = true, hasNextPage = false] = looks.length > 1 ? looks.shift()! : looks[0]!;
    shown.add(file);
    return { isWanted, hasNextPage, tab: '', rows: file ? [createItemRow([file, 1, 0.1])] : [] };
  };
  // For each table, there was a request that was refused.
  const page = Object.assign(createTestPage(() => ({}), { showTable }), { getAnswers: async () => toAnswers(Array<number>(shown.size).fill(500)) });
  const readTable = createTableReader(page, createTestClock());
  const isWhole = ({ rows }: TableView): boolean => rows.length >= rowCount;
  const read = () => readTable({ table: '', pager: '' }, { label: 'Items', isWhole, acceptsOldRows })
    .then(({ rows }) => rows.map(({ item }) => item.sourceAssetId).join(' '), (error: Error) => error.message);
  return [await read(), await read()];
}

test('rows count when they were not shown before: for another tab, page or day', async () => {
  assert.deepEqual(await readTables([['1', false], ['1'], ...stays('2'), ['2'], ['3'], ['3'], ['4']], 2), ['2 3', '4']);
  assert.deepEqual(await readTables([['1', false], ['1'], ['2'], ['2', false], ['1']], 1), ['2', '1'], 'for their own tab, which was open at first');
  assert.deepEqual(await readTables([['1']], 1), ['1', 'Items: the table still has the rows that were there before']);
  assert.deepEqual(await readTables([['1']], 1, true), ['1', '1']);
});

test('a page that has its number some seconds before its rows is waited for, whatever it shows until then', async () => {
  for (const file of ['', '1']) {
    const looks: [string][] = [...stays('1'), ...Array(35).fill([file]), ...Array(30).fill(['2']), ['3']];
    assert.deepEqual(await readTables(looks, 3), ['1 2', '3']);
  }
});

test('a further page that the site refuses is not the end of the table', async () => {
  const [message] = await readTables([...stays('1'), ['']], 2);
  assert.equal(message, 'Items: the site has refused page 2 of the table');
});

test('a whole table has no further page, whatever the button for it says', async () => {
  assert.deepEqual(await readTables([['1', true, true], ['2', true, true]], 1), ['1', '2']);
});
