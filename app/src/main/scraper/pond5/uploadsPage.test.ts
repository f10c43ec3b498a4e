import assert from 'node:assert/strict';
import { test } from 'node:test';

import { createTestClock } from '../../common/testClock.ts';
import { isSessionEnd } from '../pages/siteError.ts';
import { toAnswers } from '../pages/testPage.ts';
import { createTestPage, createUploadsPage } from './testPage.ts';
import { buildAssets, openUploads } from './uploadsPage.ts';

const ADDRESS = 'https://pond5.example/index.php?page=my_uploads';

function createRow(id: string, cells: string[], formatsData: string | null = null) {
  return { id, cells, picture: null, links: [`${ADDRESS}&item=${id}`, null], formatsData };
}

test('the three tables tell of each item together', () => {
  const iurl = 'https://pond5.example/7.jpg';
  const data = { gtmCategory: 'video', variant: 'clip', x: 1920, y: '1080', isExclusive: true, iurl };
  const details = ['', '', '', 'Sea', 'Waves', 'MR', '1,234 tags', '$1,025.50', 'Online'];
  const assets = buildAssets([
    [createRow(' 7 ', details, JSON.stringify(data)), createRow('', details), createRow('8', ['', '', '', 'Sky'], '{broken')],
    [createRow('7', ['', '', 'sea.mov', '52,428,800', '3840 x 2160 @ 25fps. no snd / H.264 8.5s', '2026-02-01'])],
    [createRow('9', ['', '', '', '12', '-', '1,200', '', '3'])],
  ]);
  const [complete, partial, sold] = assets;
  assert.deepEqual(complete, {
    sourceId: '7', title: 'Sea', description: 'Waves', release: 'MR', tagCount: 1234, price: 1025.5, priceText: '$1,025.50',
    status: 'Online', thumbnailUrl: iurl, itemUrl: `${ADDRESS}&item= 7 `, editUrl: null, mediaType: 'video',
    variant: 'clip', width: 3840, height: 2160, isExclusive: true, isSubscription: null, formatsData: data,
    originalName: 'sea.mov', fileSizeBytes: 52_428_800, techDetails: '3840 x 2160 @ 25fps. no snd / H.264 8.5s',
    dateUploaded: '2026-02-01', fps: 25, durationSeconds: 8.5, hasSound: false,
  });
  const { title, formatsData, price } = partial!;
  assert.deepEqual([title, formatsData, price, 'originalName' in partial!], ['Sky', null, null, false]);
  assert.deepEqual(sold, {
    sourceId: '9', sales: 12, revenue: null, revenueText: '-', views: 1200, binAdds: null, cartAdds: 3, free: null,
  });
});

test('technical details are read as far as they go', () => {
  const read = (text: string) => {
    const [{ width, height, fps, durationSeconds, hasSound } = {}] = buildAssets([[], [createRow('7', ['', '', '', '', text])], []]);
    return [width, height, fps, durationSeconds, hasSound];
  };
  assert.deepEqual(read(''), [undefined, undefined, null, null, null]);
  assert.deepEqual(read('6000X4000 JPEG'), [6000, 4000, null, null, null]);
  assert.deepEqual(read('Stereo 24bit / 2 sec'), [undefined, undefined, null, 2, null]);
  assert.deepEqual(read('720 x 576 @29.97 FPS, NO  SND'), [720, 576, 29.97, null, false]);
});

test('a list whose rows come one by one is read with all of them', async () => {
  const clock = createTestClock(0);
  const rows: [number][] = [[7], [6], [5]];
  const page = createUploadsPage({ get 30(): [number][][] { return [rows.slice(0, clock.now() / 800)]; } });
  assert.equal((await openUploads(page, '30', clock)).rows.length, 3);
});

test('a list is empty only when the site has answered, and the page waits for nothing but further news', async () => {
  const read = async (answeredAfterMs: number, polls: number[] = []) => {
    const clock = createTestClock();
    const start = clock.now();
    const isAnswered = () => clock.now() - start >= answeredAfterMs;
    const page = createUploadsPage({ get 30(): [number][][] { return [isAnswered() ? [[7]] : []]; } });
    page.getAnswers = async () => toAnswers([...polls, isAnswered() ? 200 : null]).map(answer => ({ ...answer, asked: '/rows' }));
    return (await openUploads(page, '30', clock)).rows.length;
  };
  assert.deepEqual([await read(20_000), await read(Infinity, [200])], [1, 0]);
  await assert.rejects(read(Infinity), /did not answer/);
});

test('the site has not ended the session when it shows its home page only in place of the list', async () => {
  const viewPage = () => ({ address: page.getUrl().replace(/index\.php.*/, ''), status: 200, isBotCheck: false, isProven: true });
  const page = createTestPage({ viewPage, readFilter: () => null });
  await assert.rejects(openUploads(page, '30', createTestClock()), error => !isSessionEnd(error));
  assert.match(page.getUrl(), /\/my-recent-sales$/);
});
