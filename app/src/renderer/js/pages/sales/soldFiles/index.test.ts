import assert from 'node:assert/strict';
import { test } from 'node:test';

import { type PageOptions, openShell } from '../../../../../../../tests/support/page.ts';
import type { SoldFileItem, SoldFilesPage, SoldFilesQuery } from '../../../../../shared/soldFiles.ts';

const PICTURE = 'data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA=';

function createItem(index: number, changes: Partial<SoldFileItem> = {}): SoldFileItem {
  return {
    key: `file-${index}`, filenameKey: `file-${index}`, title: `File ${index}`, originalFilename: `file-${index}.jpg`,
    thumbnailUrl: PICTURE, publicUrl: null, mediaType: 'photos', earnings: index, downloads: 1, agencies: ['adobe'],
    milestone: null, isSyntheticPayout: false, isHot: false, isVeryHot: false, isRising: false, ...changes,
  };
}

/** Forty-five sales, or three files: a best seller, a payment of the account, and one without a picture. */
function answer({ tab, page = 1, pageSize = 20 }: SoldFilesQuery): SoldFilesPage {
  const summary = { earnings: 1234.5, downloads: 45, rpd: 1.25 };
  if (tab === 'best') {
    const items = [
      createItem(1, {
        downloads: 1200, agencies: ['adobe', 'getty', 'pond5'], milestone: { count: 1000, label: '1,000+ SALES' }, isHot: true,
        isVeryHot: true, isRising: true, uploadDate: '2024-02-03', lastSaleDate: '2026-01-02', mediaType: 'ai-videos',
      }),
      createItem(2, {
        title: 'AI training payout', agencies: ['shutterstock', 'adobe'], isSyntheticPayout: true, mediaType: 'synthetic-ai',
        uploadDate: null, lastSaleDate: '2026-01-05T23:59:00-08:00',
      }),
      createItem(3, { title: '', thumbnailUrl: 'missing.jpg', uploadDate: '2025-05-06' }),
    ];
    return { total: 3, page, pageSize, summary, items };
  }
  const shown = Math.min(pageSize, 45 - (page - 1) * pageSize);
  const items = Array.from({ length: shown }, (_, index) => createItem(index, { saleId: index + 1, saleDate: '2026-01-09' }));
  return { total: 45, page, pageSize, summary, items };
}

async function openSold({ answers, ...options }: PageOptions = {}) {
  const opened = await openShell({ ...options, answers: { getSales2Assets: answer, ...answers } });
  const { page, calls } = opened;
  await page.evaluate(() => window.appRouter.showPage('sales'));
  const settle = () => page.waitForSelector('#sales2-panel:not([aria-busy])');
  await settle();
  return {
    ...opened,
    settle,
    /** The questions since the last call. */
    takeReads: (): SoldFilesQuery[] => (
      calls.splice(0).filter(({ member }) => member === 'getSales2Assets').map(({ args }) => args[0])),
  };
}

test('the newest sales of this month come first, and one can leaf through them', async () => {
  const { page, takeReads, readTexts, settle } = await openSold();
  assert.deepEqual(takeReads(), [{
    tab: 'latest', page: 1, pageSize: 20, period: 'month', customPeriod: null, media: 'all', agency: 'all',
    sort: 'sale-date-desc', search: '',
  }]);
  assert.deepEqual(await readTexts('#sales2-panel .figures > div'), ['Sales US$1,234.50', 'Downloads 45', 'RPD US$1.25']);
  assert.deepEqual((await readTexts('.sold-card')).slice(0, 1), ['US$0.00 Adobe Stock 9 Jan 2026']);
  assert.deepEqual(await readTexts('#sales2-page-label'), ['Page 1 of 3']);
  assert.equal(await page.locator('#sales2-sort').isVisible(), false);

  await page.click('#sales2-next');
  await settle();
  await page.click('#sales2-next');
  await settle();
  assert.deepEqual(takeReads().map(({ page: number }) => number), [2, 3]);
  assert.equal(await page.locator('.sold-card').count(), 5);
  assert.ok(await page.locator('#sales2-next').isDisabled());
  await page.selectOption('#sales2-media', 'videos');
  await settle();
  assert.deepEqual(takeReads().map(({ page: number, media }) => [number, media]), [[1, 'videos']]);
});

test('best sellers say what is special about them', async () => {
  const { page, readTexts, settle, takeReads } = await openSold();
  await page.click('#sales2-tabs [value="best"]');
  await settle();
  await page.locator('.picture-missing').waitFor();
  assert.deepEqual(await readTexts('.sold-card'), [
    '1,000+ SALES VERY HOT ↗ RISING US$1.00 1,200 downloads Multiple agencies 3 Feb 2024',
    'US$2.00 1 payout Shutterstock · Adobe Stock 5 Jan 2026',
    'No preview US$3.00 1 download Adobe Stock 6 May 2025',
  ]);
  assert.deepEqual(await page.locator('.sold-card').evaluateAll(cards => cards.map(card => card.ariaLabel)), [
    'File 1', 'AI training payout', 'file-3.jpg',
  ]);
  takeReads();
  await page.selectOption('#sales2-sort', 'downloads-asc');
  await page.fill('#sales2-search', ' beach ');
  assert.deepEqual(takeReads().map(({ sort }) => sort), ['downloads-asc'], 'typing is no search yet');
  await page.press('#sales2-search', 'Enter');
  await page.press('#sales2-search', 'Enter');
  await settle();
  assert.deepEqual(takeReads().map(({ search }) => search), ['beach']);
});

test('a list that could not be read shows no figures, and the newest choice is read after a slow one', async () => {
  const late: (() => void)[] = [];
  const { page, readTexts, settle, takeReads } = await openSold({
    answers: {
      getSales2Assets: async (query: SoldFilesQuery) => {
        if (query.period === 'year') await new Promise<void>(resolve => { late.push(resolve); });
        if (query.media === 'vectors') throw new Error('disk');
        return answer(query);
      },
    },
  });
  takeReads();
  await page.selectOption('#sales2-period', 'year');
  await page.getByText('Loading sold assets…').waitFor();
  assert.equal(await page.locator('.sold-card').count(), 20, 'the old cards stay');
  await page.selectOption('#sales2-media', 'photos');
  await page.selectOption('#sales2-period', 'last-week');
  late[0]!();
  await settle();
  assert.deepEqual(takeReads().map(({ period, media }) => [period, media]), [['year', 'all'], ['last-week', 'photos']]);

  await page.selectOption('#sales2-media', 'vectors');
  await settle();
  assert.deepEqual(await readTexts('#sales2-empty'), ['Could not load sold assets.']);
  assert.deepEqual(await readTexts('#sales2-panel .figures dd'), ['—', '—', '—']);
  assert.equal(await page.locator('.sold-card:visible').count(), 0);
});

test('only the days of an own period outlive the program', async () => {
  const saved = { tab: 'best', period: 'all', from: '2026-01-01', to: '2026-01-31', search: 'beach', pageSize: '100' };
  const { page, takeReads, settle } = await openSold({ storage: { 'pallorin:sales2-state': JSON.stringify(saved) } });
  assert.deepEqual(takeReads().map(({ tab, period, pageSize, search }) => [tab, period, pageSize, search]), [['latest', 'month', 20, '']]);
  await page.selectOption('#sales2-period', 'custom');
  await settle();
  assert.deepEqual(takeReads()[0]!.customPeriod, { from: '2026-01-01', to: '2026-01-31' });
  const state = JSON.parse(await page.evaluate(() => localStorage['pallorin:sales2-state']));
  assert.deepEqual(state, {
    tab: 'latest', period: 'custom', from: '2026-01-01', to: '2026-01-31', media: 'all', agency: 'all', sort: 'earnings-desc',
    pageSize: '20', search: '',
  });
});
