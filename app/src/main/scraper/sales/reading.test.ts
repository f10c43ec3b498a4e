import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { SiteError } from '../pages/siteError.ts';
import { createSalesReading } from './reading.ts';

beforeEach(() => {
  mock.method(console, 'warn', () => {});
});

/** Reads the years as they come: "2025" is shown, "2025!" refused, and the last one has the latest sales. */
async function read(years: string): Promise<{ taken: string[]; failure: string | null }> {
  const taken: string[] = [];
  const reading = createSalesReading(({ read: year, lacking }) => void taken.push(`${String(year)}${lacking.length > 0 ? '!' : ''}`));
  const parts = years.split(' ');
  for (const [index, part] of parts.entries()) {
    const year = part.slice(0, 4);
    await reading.ask({ read: year, isNewest: index === parts.length - 1 }, async () => {
      if (part.endsWith('!')) throw new SiteError(`no ${year}`);
      return { read: year, sales: [], lacking: [] };
    });
  }
  const failure = await reading.end().then(() => null, (error: Error) => error.message);
  return { taken, failure };
}

for (const [what, years, taken, failure] of [
  ['what the site refuses is lacking when it shows others', '2020! 2021 2022! 2023', '2020! 2021 2022! 2023', null],
  [
    'old years without a statement are lacking, however many they are',
    '2025 2024! 2023! 2022! 2021! 2020! 2026', '2025 2024! 2023! 2022! 2021! 2020! 2026', null,
  ],
  ['a site that goes out of order on the way has refused nothing', '2025! 2024 2023! 2022! 2026!', '2025! 2024', 'no 2026'],
] as const) {
  test(what, async () => assert.deepEqual(await read(years), { taken: taken.split(' '), failure }));
}

test('what was read by itself shows that the site is well', async () => {
  const taken: unknown[] = [];
  const reading = createSalesReading(({ read: year }) => void taken.push(year));
  await reading.ask({ read: '2024' }, async () => { throw new SiteError('busy'); });
  await reading.ask({ read: '2025' }, async () => {});
  await reading.end();
  assert.deepEqual(taken, ['2024']);
});
