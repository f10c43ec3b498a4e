import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { after, test } from 'node:test';

import { sellAtAdobe } from '../../../../tests/sites/records/adobe.ts';
import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import { storeRecords } from '../database/testStore.ts';
import { createKeywordThemesRepository } from '../figures/keywordThemes/index.ts';
import { createReadingThread } from '../figures/thread/client.ts';
import { createKeywordThemesService } from './index.ts';

const worker = new URL('worker.ts', import.meta.url);
const db = openTestDatabase();
const { reading: { keywordThemes: reading }, end, forgetAnswers } = createReadingThread(db.name, {
  script: new URL('../figures/thread/thread.ts', import.meta.url),
});
after(end);
const { calculateKeywordThemes } = createKeywordThemesService(db, reading, worker);

const readAssets = () => JSON.parse(new TextDecoder().decode(createKeywordThemesRepository(db).getThemeAssets()));

test('a file is one with what all agencies know of it, without what they have refused', async () => {
  await storeRecords('adobe', {
    items: [
      { id: 1, originalName: 'Beach.jpg', title: 'Beach', keywords: ['Sea', 'sky'], thumbnailUrl: 'https://a.test/1.jpg' },
      { id: 2, originalName: '1.jpg', keywords: ['one'] },
      { id: 3, originalName: '1.jpg', keywords: ['two'] },
      { id: 4, originalName: 'bare.jpg' },
      { id: 5, originalName: 'blurred.jpg', status: 'Rejected', keywords: ['blur'] },
    ],
    sales: [
      sellAtAdobe(1, '2025-01-01', 1.5), sellAtAdobe(77, '2025-01-01', 2, { originalName: 'beach.jpg' }), sellAtAdobe(1, '2025-01-01', -1),
    ],
  });
  await storeRecords('shutterstock', {
    items: [{ sourceId: 9, originalFilename: 'beach.jpg', description: 'A beach at noon', keywords: ['sea', 'Noon'] }],
    sales: [{ transactionId: 4, sourceAssetId: '9', saleDate: '2025-03-01', earnings: 4, currencyCode: 'USD' }],
  });
  const assets = readAssets();
  assert.deepEqual(assets.map(({ keywords }: { keywords: string[] }) => keywords), [['Sea', 'sky', 'Noon'], ['one'], ['two']]);
  const { example, ...beach } = assets[0];
  assert.deepEqual(beach, {
    title: 'A beach at noon', keywords: ['Sea', 'sky', 'Noon'], agencies: ['adobe', 'shutterstock'], earnings: 7.5,
  });
  assert.deepEqual([example.originalFilename, example.thumbnailUrl, example.title], ['Beach.jpg', 'https://a.test/1.jpg', 'Beach']);
});

test('themes are calculated once for all who ask, and kept until items change', async () => {
  assert.deepEqual(await reading.getKeywordThemes(), { status: 'empty', stale: false, result: null });
  const subjects = [['ocean', 'wave', 'surfing'], ['bread', 'bakery', 'oven']];
  await storeRecords('adobe', {
    items: Array.from({ length: 60 }, (_, place) => ({
      id: 100 + place, originalName: `${place}.mov`, keywords: subjects[place % 3] ?? [`stray ${place}`],
      thumbnailUrl: `https://a.test/${place}.jpg`,
    })),
  });
  forgetAnswers();
  const [calculated, same] = await Promise.all([calculateKeywordThemes(), calculateKeywordThemes()]);
  assert.equal(calculated, same);
  assert.deepEqual(calculated.result?.themes.map(({ name, assets }) => [name, assets]), [['Ocean · Wave', 20], ['Bread · Bakery', 20]]);
  assert.deepEqual(await reading.getKeywordThemes(), calculated);
  const examples = await reading.getKeywordThemeExamples('2');
  assert.equal(new Set(examples.map(({ thumbnailUrl }) => thumbnailUrl)).size, 18);
  assert.deepEqual(await reading.getKeywordThemeExamples(7), []);

  await storeRecords('adobe', { sales: [sellAtAdobe(1, '2025-01-01')] });
  assert.equal((await reading.getKeywordThemes()).stale, false);
  await storeRecords('adobe', { items: [{ id: 500, keywords: ['new'] }] });
  assert.equal((await reading.getKeywordThemes()).stale, true);
});

test('a thread that ends before its answer fails the calculation and leaves the last result', async () => {
  const before = await reading.getKeywordThemes();
  for (const [code, message] of [
    ['process.exit(1)', 'Theme analysis worker stopped with code 1.'],
    ['process.exit(0)', 'Theme analysis worker stopped with code 0.'],
    ['throw new Error("out of memory")', 'out of memory'],
    ['import("node:worker_threads").then(({ parentPort }) => parentPort.postMessage({ ok: false, error: "" }))', 'Theme analysis failed.'],
  ]) {
    const service = createKeywordThemesService(db, reading, new URL(`data:text/javascript,${encodeURIComponent(code!)}`));
    await assert.rejects(service.calculateKeywordThemes(), { message });
    await assert.rejects(service.calculateKeywordThemes(), { message });
  }
  assert.deepEqual(await reading.getKeywordThemes(), before);
});

test('the process can be left while the model works', () => {
  const program = `(async () => {
    const { createMarks } = await import('${new URL('../common/undisturbed.ts', import.meta.url)}');
    const { runThemeWorker } = await import('${new URL('index.ts', import.meta.url)}');
    const assets = Array.from({ length: 1000 }, (_, file) => ({
      title: 'Waves', keywords: ['sea', 'wave', 'surfing'].map(word => word + file % 10), agencies: [], example: null, earnings: 0,
    }));
    const marks = createMarks();
    runThemeWorker(new TextEncoder().encode(JSON.stringify(assets)), new URL('${worker}'), marks)
      .finally(() => process.exit(2));
    // The first piece of work loads the model, the next ones use it.
    for (const isWorking of [1, 0, 1]) {
      while (Atomics.load(marks, 0) !== isWorking) await new Promise(resolve => setTimeout(resolve, 1));
    }
    process.exit(0);
  })()`;
  const { status, signal, stderr } = spawnSync(process.execPath, ['-e', program]);
  assert.deepEqual([status, signal], [0, null], String(stderr));
});
