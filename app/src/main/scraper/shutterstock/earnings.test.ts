import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import type { DateRange, EarningsSyncState } from '../../database/records.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type { SalesAnswer } from '../sales/answers.ts';
import { findStart, getEarnings } from './earnings.ts';
import { createEarningsPage, type TestDay } from './testEarningsPage.ts';

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
});

for (const [situation, state, createTime, startDate, isKnown, portfolioTotal = 0] of [
  ['with the account', { earliestAssetCreationDate: '2021-05-02' }, '2021-03-15T09:00:00Z', '2021-03-15', true],
  ['with the account, whose time is a number', {}, 1_615_798_800_000, '2021-03-15', true],
  ['with the first item', { earliestAssetCreationDate: '2021-05-02T23:30:00-05:00' }, 'soon', '2021-05-03', true],
  ['with the year, when nothing else is known', {}, null, '2026-01-01', false],
  ['with the first year on offer, when no file could be read', {}, null, '1990-01-01', true, 12],
  ['a month before the latest sale', { initialImportComplete: true, latestSaleDate: '2026-02-20T00:00:00.000Z' }, null, '2026-01-20', true],
] as [string, Partial<EarningsSyncState>, unknown, string, boolean, number?][]) {
  test(`the sales to read begin ${situation}`, () => {
    assert.deepEqual(findStart(state, createTime, '2026-03-05', { portfolioTotal }), { startDate, isKnown });
  });
}

test('only the years that the page offers are read', async () => {
  const { asked } = await read({ days: {} }, {}, { earliestAssetCreationDate: '2024-11-02' });
  assert.deepEqual([asked.at(-2), asked.filter(what => what.startsWith('2024'))], ['2025-01', []]);
});

test('a read that is going on answers whoever asks again', async () => {
  const page = createEarningsPage({ days: {} });
  const getAll = () => getEarnings(page, getAgency('shutterstock'), {}, { clock: createTestClock() });
  const first = getAll();
  assert.equal(getAll(), first);
  await first;
  assert.notEqual(getAll(), first);
});

const SYNC_STATE: Partial<EarningsSyncState> = { initialImportComplete: true, latestSaleDate: '2026-03-04' };
const SOLD = { items: { Subscriptions: [['7', 1, 0.3], ['8', 1, 0.2]] } } as const;

async function read(
  site: Parameters<typeof createEarningsPage>[0], options: EarningsReadOptions = {}, syncState: Partial<EarningsSyncState> = SYNC_STATE,
  clock = createTestClock(),
) {
  const page = createEarningsPage({ clock, ...site });
  const answers: SalesAnswer[] = [];
  const onAnswer = (answer: SalesAnswer): void => void answers.push(answer);
  const [result, failure] = await getEarnings(page, getAgency('shutterstock'), syncState, { clock, ...options, onAnswer })
    .then(found => [found, ''] as const, (error: Error) => [null, error.message] as const);
  return {
    result, failure, answers, pauses: clock.pauses,
    asked: page.asked.filter(what => !what.includes(' ')),
    lacking: answers.flatMap(answer => answer.lacking.map(({ what }) => what)),
    sales: answers.flatMap(answer => answer.sales.map(({ transactionId }) => String(transactionId).slice('shutterstock-'.length))),
  };
}

/** The site doesn't answer this the first time. */
function createRefusal(refused: string): (what: string) => boolean {
  let count = 0;
  return what => what === refused && (count += 1) === 1;
}

test('only days that differ from the store are opened, and one that stays closed costs the sales of its items', async () => {
  const getStoredSales = ({ startDate }: DateRange) => (startDate === '2026-02-03' ? [{ license: 'subscriptions', count: 2, earnings: 0.5 }] : []);
  const { asked, answers: [february], sales, lacking, pauses } = await read({
    days: { '2026-02-02': { fund: 1 }, '2026-02-03': SOLD, '2026-02-04': { ...SOLD, fund: 2 }, '2026-02-05': SOLD, '2026-02-06': SOLD },
    refuses: what => what === '2026-02-04',
  }, { getStoredSales, isSpared: ({ what }) => what === '2026-02-06' });
  assert.deepEqual([february!.read, february!.asStored], [{ startDate: '2026-02-01', endDate: '2026-02-28' }, ['2026-02-03']]);
  assert.deepEqual(sales, [
    '2026-02-02-contributor_fund-__shutterstock_contributor_fund__-1', '2026-02-04-contributor_fund-__shutterstock_contributor_fund__-1',
    '2026-02-05-subscriptions-7-1', '2026-02-05-subscriptions-8-1',
  ]);
  assert.deepEqual(lacking, ['2026-02-04', '2026-02-06']);
  assert.equal(pauses.filter(ms => ms === 700).length, 4, 'after each day that was opened, and each month');
  assert.deepEqual(asked.slice(0, 8), ['page', '2026-02', '2026-02-04', '2026-02-04', 'page', '2026-02', '2026-02-04', 'page']);
});

test('a month that is not shown is looked at once more, and costs nothing else unless it is the latest', async () => {
  const days = { '2026-02-05': SOLD, '2026-03-04': SOLD };
  const february = await read({ days, refuses: what => what === '2026-02', error: 'Request failed with status code 503' });
  assert.deepEqual(february.asked.slice(0, 4), ['page', '2026-02', 'page', '2026-02']);
  assert.deepEqual([february.sales.length, february.lacking, february.failure], [2, ['2026-02'], '']);
  const march = await read({ days, refuses: what => what === '2026-03' });
  assert.deepEqual([march.sales.length, march.lacking], [2, []], 'the next read asks for the latest month anyway');
  assert.match(march.failure, /earnings of 2026-03: a request has failed/);
  const clock = createTestClock(Date.parse('2026-04-01T03:00Z'));
  const april = await read({ days, refuses: what => what === '2026-04' }, {}, SYNC_STATE, clock);
  assert.deepEqual([april.sales.length, april.lacking, april.failure], [4, [], ''], 'the site\'s own day is still the one before');
});

test('a first import begins with the latest month, goes on behind what was read, and stays open when no date tells its start', async () => {
  const readStretches = [{ startDate: '2025-12-01', endDate: '2025-12-31', readAt: '2026-02-01T10:00:00.000Z' }];
  const readAll = (syncState: Partial<EarningsSyncState>) => (
    read({ days: {}, otherAnswer: 'error' }, { accountSummary: { availableEarnings: '$12.00' } }, syncState));
  const { asked, result, lacking } = await readAll({ earliestAssetCreationDate: '2025-11-05', readStretches });
  // A month without days is looked at twice while another request of the page fails.
  assert.deepEqual([...new Set(asked)], ['page', '2026-03', '2026-02', '2026-01', '2025-11', 'adjustments']);
  assert.deepEqual([lacking, result!.availableEarnings, result!.initialImportComplete], [[], '$12.00', true]);
  assert.equal((await readAll({})).result!.initialImportComplete, false);
});

test('a first import has months without earnings asked for again when an earlier one has some, unless the site counts no more', async () => {
  const days = { '2026-02-05': SOLD, '2025-12-04': SOLD };
  for (const [lifetimeDownloads, expected] of [['4', []], ['5', ['2026-03', '2026-01']], [null, ['2026-03', '2026-01']]] as const) {
    const { answers } = await read({ days }, { accountSummary: { lifetimeDownloads } }, { earliestAssetCreationDate: '2025-11-05' });
    assert.deepEqual(answers.flatMap(({ doubtful = [] }) => doubtful), expected);
  }
});

for (const [code, lacking, failure] of [
  ['ERR_INTERNET_DISCONNECTED', [], /could not be reached/],
  ['ERR_EMPTY_RESPONSE', [], /could not be reached/],
  // After two days without an answer, the site is not asked for the third.
  ['ERR_TIMED_OUT', ['2026-02-04', '2026-02-05', '2026-02-06'], /^$/],
] as const) {
  test(`when a page can't be loaded (${code}), ${lacking.length} days are lacking`, async () => {
    const days = { '2026-02-04': SOLD, '2026-02-05': SOLD, '2026-02-06': SOLD };
    const found = await read({ days, refuses: what => /-0[45]$/.test(what), loadsOnce: code });
    assert.deepEqual(found.lacking, lacking);
    assert.match(found.failure, failure);
  });
}

test('a product that fails is read again, and one that is not known costs its own sales', async () => {
  const attempts: string[] = [];
  const refuses = createRefusal('2026-02-04 On demand');
  const { sales, lacking, answers: [february] } = await read({
    days: {
      '2026-02-04': { items: { Subscriptions: [['7', 1, 0.3]], 'On demand': [['8', 1, 0.9]], Enhanced: [['9', 1, 2]] } },
      '2026-02-05': { items: { Subscriptions: [['6', 1, 0.3]], Holograms: [['7', 1, 0.3]] } },
      '2026-02-06': { items: { Subscriptions: [['8', 1, 0.3]] }, unlisted: [2, 0.5] },
    },
    refuses: what => {
      if (what.includes(' ')) attempts.push(what);
      return refuses(what);
    },
  });
  assert.deepEqual(attempts, [
    '2026-02-04 Subscriptions', '2026-02-04 On demand', '2026-02-04 Enhanced', '2026-02-04 On demand',
    // Not all items of the last day are there.
    '2026-02-05 Subscriptions', '2026-02-06 Subscriptions', '2026-02-06 Subscriptions', '2026-02-06 Subscriptions',
  ]);
  assert.deepEqual(sales, [
    '2026-02-04-subscriptions-7-1', '2026-02-04-on_demand-8-1', '2026-02-04-enhanced-9-1', '2026-02-05-subscriptions-6-1',
    '2026-02-06-subscriptions-8-1',
  ]);
  assert.deepEqual([lacking, february!.lacking[0]!.reason], [['2026-02-05', '2026-02-06'], 'unknown product tab: Holograms']);
});

const days = (one: string, other: string) => ({
  '2026-02-04': { items: { [one]: [['7', 1, 0.3]] } }, '2026-02-05': { items: { [other]: [['8', 1, 0.3]] } },
}) as const;
for (const [situation, site] of [
  ['shows the day before at first', {
    days: days('Subscriptions', 'On demand'), getShownDay: (day, opening) => (opening === 1 ? '2026-02-04' : day),
  }],
  ['can\'t be closed', { days: days('Subscriptions', 'Subscriptions'), staysOpen: true }],
  ['is slow', { days: days('Subscriptions', 'Subscriptions'), getAnswerMs: what => (what.includes(' ') ? 1500 : 0) }],
  ['opens slowly', { days: days('Subscriptions', 'On demand'), getAnswerMs: what => (what.includes(' ') ? 0 : 15_000) }],
  ['gets no answer at first', { days: days('Subscriptions', 'Subscriptions'), refuses: createRefusal('2026-02-05 Subscriptions') }],
  ['gets an answer to something else only', {
    days: days('Subscriptions', 'Subscriptions'), refuses: createRefusal('2026-02-05 Subscriptions'), otherAnswer: 'good',
  }],
] as [string, Parameters<typeof createEarningsPage>[0]][]) {
  test(`where the dialog of a day ${situation}, another file doesn't get its sales`, async () => {
    const { answers: [february], lacking } = await read(site);
    assert.deepEqual(february!.sales.map(({ saleDate, sourceAssetId }) => `${saleDate} ${sourceAssetId}`), ['2026-02-04 7', '2026-02-05 8']);
    assert.deepEqual(lacking, []);
  });
}

test('where the dialog of a day shows the day before, and then nothing, another file doesn\'t get its sales either', async () => {
  const sell = (file: string, amount: number): TestDay => (
    { items: { Subscriptions: [[file, 1, amount]], 'On demand': [[file, 1, amount + 1]], Enhanced: [[file, 1, amount + 2]] } });
  let openings = 0;
  const { sales, lacking } = await read({
    days: { '2026-02-04': sell('7', 0.3), '2026-02-05': sell('8', 0.4) }, getShownDay: () => '2026-02-04',
    refuses: what => what === '2026-02-05' && (openings += 1) > 2,
  });
  assert.deepEqual([sales.length, lacking], [3, ['2026-02-05']]);
});

test('a file that has sold alike in two ways is there twice', async () => {
  const { sales, lacking } = await read({ days: { '2026-02-04': { items: { Subscriptions: [['7', 1, 0.3]], 'On demand': [['7', 1, 0.3]] } } } });
  assert.deepEqual([sales, lacking], [['2026-02-04-subscriptions-7-1', '2026-02-04-on_demand-7-1'], []]);
});

for (const [situation, site] of [
  ['gets no answer at first', { refuses: createRefusal('2026-01') }], ['is slow', { getAnswerMs: () => 6000 }],
  ['is slow after a failure', { refuses: createRefusal('2026-01'), getAnswerMs: () => 6000 }],
  ['is slower than another request', { getAnswerMs: () => 2000, otherAnswer: 'good' }],
  ['is slow where a request like that for it never ends', { getAnswerMs: what => (/^\d+-\d+$/.test(what) ? 6000 : 0), polling: 'long' }],
] as [string, Partial<Parameters<typeof createEarningsPage>[0]>][]) {
  test(`a month that ${situation} is not empty as the one before`, async () => {
    const { sales, lacking } = await read(
      { days: { '2026-03-04': SOLD, '2026-01-04': SOLD }, ...site }, {}, { earliestAssetCreationDate: '2026-01-01' });
    assert.deepEqual([sales.length, lacking], [4, []]);
  });
}

test('the tables of a day needn\'t agree while it still gets sales', async () => {
  const days = { '2026-02-04': { ...SOLD, late: 1 }, '2026-03-04': { ...SOLD, late: 1, unlisted: [1, 0.1] } } as const;
  const { sales, lacking } = await read({ days });
  assert.deepEqual([sales.length, lacking], [4, []]);
  const refused = await read({ days, otherAnswer: 'error' });
  assert.deepEqual([refused.sales.length, refused.lacking], [4, ['2026-03-04']], 'a request has failed: that is told');
});

test('a day that still gets sales is read when the site has answered, and not as its page has kept it', async () => {
  const before: TestDay = { items: { Subscriptions: [['7', 1, 0.3]], 'On demand': [['7', 1, 2]] } };
  const now: TestDay = { items: { Subscriptions: [['7', 1, 0.3]], 'On demand': [['8', 1, 1], ['7', 1, 2]], Enhanced: [['9', 1, 4]] } };
  const { sales, asked } = await read({ days: { '2026-03-04': now }, kept: { '2026-03-04': before }, getAnswerMs: () => 4000 });
  assert.deepEqual([sales.length, asked.filter(what => what === '2026-03-04').length], [4, 1]);
});

test('a site that counts otherwise in the month\'s table than in its days costs no sale, and each day is opened once', async () => {
  const days = Object.fromEntries(Array.from({ length: 15 }, (_, index) => [`2026-02-${index + 10}`, { ...SOLD, late: -1 }]));
  const { sales, lacking, asked } = await read({ days });
  assert.deepEqual([sales.length, lacking], [30, []]);
  assert.equal(asked.filter(what => days[what]).length, 15 + 2, 'only the first one could show another day');
});

test('on the page that is loaded anew after such a day, a table whose request fails once costs no sale its file', async () => {
  const days = { '2026-02-04': { ...SOLD, late: -1 }, '2026-02-05': SOLD } as const;
  const { sales } = await read({ days, refuses: createRefusal('2026-02-05 Subscriptions') }, { wasLacking: () => true });
  assert.deepEqual(sales.slice(2), ['2026-02-05-subscriptions-7-1', '2026-02-05-subscriptions-8-1']);
});

for (const [situation, site, isLongLacking, expected] of [
  ['was answered', { days: { '2026-02-04': { items: { Subscriptions: [] }, unlisted: [2, 0.5] } } }, false, ['-1', '-2']],
  ['fails', { refuses: what => what.endsWith('Subscriptions') }, false, []],
  ['fails while another is answered', { refuses: what => what.endsWith('Subscriptions'), otherAnswer: 'good' }, false, []],
  ['stays open', { getAnswerMs: what => (what.endsWith('Subscriptions') ? Infinity : 0) }, false, []],
  ['has failed for weeks', { refuses: what => what.endsWith('Subscriptions') }, true, ['-1', '-2']],
] as [string, Partial<Parameters<typeof createEarningsPage>[0]>, boolean, string[]][]) {
  test(`a table that is empty when its request ${situation} books ${expected.length} sales without their files`, async () => {
    const { sales, lacking } = await read({ days: { '2026-02-04': SOLD }, ...site }, { wasLacking: () => true, isLongLacking: () => isLongLacking });
    assert.deepEqual([sales, lacking.length], [expected.map(end => `2026-02-04-subscriptions-${end}`), expected.length > 0 ? 0 : 1]);
  });
}

test('months without sales need neither a request nor a second look', async () => {
  for (const site of [{ asksNothing: true }, { polling: 'long' }] as const) {
    const { asked, lacking, failure } = await read({ days: {}, ...site }, {}, { earliestAssetCreationDate: '2026-01-01' });
    assert.deepEqual([asked, lacking, failure], [['page', '2026-03', '2026-02', '2026-01', 'adjustments'], [], '']);
  }
  const other = await read({ days: {}, polling: 'anew' });
  assert.deepEqual([other.lacking, other.failure], [[], ''], 'a page that always waits for something is believed at the second look');
  const doubtful = other.answers.flatMap(answer => answer.doubtful ?? []);
  assert.deepEqual(doubtful, ['2026-02', '2026-03'], 'but the months can also be late');
});

test('what a month is shown without, other months need no more than it', async () => {
  const { asked, answers } = await read(
    { days: { '2026-03-04': SOLD }, otherAnswer: 'error' }, {}, { earliestAssetCreationDate: '2026-01-01' });
  assert.deepEqual(asked, ['page', '2026-03', '2026-03-04', '2026-02', '2026-01', 'adjustments']);
  assert.deepEqual(answers.flatMap(({ doubtful = [] }) => doubtful), []);
});

test('a month for which the page is loaded anew is waited for, too', async () => {
  const clock = createTestClock();
  const getAnswerMs = (what: string): number => (what === '2026-03' ? 5000 : 0);
  const { sales } = await read({ clock, loadsMonths: true, getAnswerMs, days: { '2026-02-18': SOLD, '2026-03-02': SOLD } }, {}, SYNC_STATE, clock);
  assert.equal(sales.length, 4);
});

test('what is lacking needs its month or the adjustments, and nothing else', async () => {
  const days = { '2025-06-02': SOLD, '2025-06-03': { items: { Subscriptions: [['9', 1, 0.1]] } } } as const;
  const day = await read({ days }, { only: { kind: 'sales', what: '2025-06-03' } });
  assert.deepEqual([day.asked, day.answers[0]!.read], [['page', '2025-06', '2025-06-03'], { startDate: '2025-06-03', endDate: '2025-06-03' }]);
  const empty = await read({ days }, { only: { kind: 'sales', what: '2025-06-04' } });
  assert.deepEqual([empty.sales, empty.answers[0]!.hasOthers], [[], true], 'the month shows that the site is well');
  assert.deepEqual((await read({ days }, { only: { kind: 'payments', what: '2025-06' } })).asked, ['page', '2025-06', '2025-06-02', '2025-06-03']);
  assert.deepEqual((await read({ days }, { only: { kind: 'adjustments', what: '2025-06' } })).asked, ['page', 'adjustments']);
  const unoffered = await read({ days }, { only: { kind: 'sales', what: '2024-06' } });
  assert.deepEqual([unoffered.asked, unoffered.lacking, unoffered.failure], [['page'], [], ''], 'the page no longer offers its year');
});

test('adjustments are an answer from their earliest day on, and the refused list is lacking in this month', async () => {
  const adjustments = [['3/2/2026', '-$0.38'], ['11/7/2025', '-$0.38'], ['soon', '-$0.38']] as const;
  const { read: range, edges, sales, lacking } = (await read({ days: {}, adjustments, getAnswerMs: () => 8000 })).answers.at(-1)!;
  assert.deepEqual([range, edges, sales.length], [{ startDate: '2025-11-07', endDate: '2026-03-31' }, 'first', 2]);
  assert.deepEqual(lacking, [{ what: '2026-03', file: '7', reason: 'an adjustment can’t be read: soon -$9.99' }]);
  for (const site of [
    { refuses: (what: string) => what === 'adjustments' }, { getAnswerMs: (what: string) => (what === 'adjustments' ? Infinity : 0) },
  ]) {
    const refused = await read({ days: {}, ...site });
    assert.deepEqual([refused.lacking, refused.failure], [['2026-03'], '']);
  }
});
