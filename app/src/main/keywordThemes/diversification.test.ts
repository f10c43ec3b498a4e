import assert from 'node:assert/strict';
import { test } from 'node:test';

import type { ThemeAsset } from '../figures/keywordThemes/assets.ts';
import { diversify } from './diversification.ts';
import type { Embedder } from './embedder.ts';
import { cleanTitle, normalize } from './words.ts';
import { calculateThemeDiversification } from './worker.ts';

function create(count: number, keywords: string[], more: Partial<ThemeAsset> = {}): ThemeAsset[] {
  return Array.from({ length: count }, () => ({
    title: '', keywords, agencies: ['adobe'], example: null, earnings: 0, ...more,
  }));
}
const createStrays = (count: number) => Array.from({ length: count }, (_, place) => create(1, [`word ${place}`])).flat();

test('keywords are compared without their form, and not at all when they tell no subject', () => {
  for (const [keyword, word] of [
    ['Backgrounds', ''], ['outdoors', ''], ['Close-Up', ''], ['close up', ''], ['2024', ''], ['4K', ''], [' – ', ''],
    ['Berries', 'berry'], ['ties', 'ties'], ['glasses', 'glass'], ['Glass', 'glass'], ['cactus', 'cactus'], ['cats', 'cats'],
    ['Wind_turbines', 'wind turbines'], ['children’s', 'children s'], ["St. Mary's", "st mary's"], ['Ｆlowers', 'flower'],
  ]) assert.equal(normalize(keyword!), word, keyword);
  assert.equal(cleanTitle('Royalty-Free HD  Sea_view – stock photo | 4kg'), 'Sea view 4kg');
});

test('files are divided among the subjects that their keywords and titles tell', async () => {
  const example = { originalFilename: 'wave.jpg', thumbnailUrl: 'https://a.test/1.jpg', title: 'Stock photo', assetType: 'photo' };
  const assets = [
    ...create(60, ['Bread', 'bakery', 'Flour', 'oven'], { title: 'Fresh bread in the oven', agencies: ['getty', 'adobe'] }),
    ...create(100, ['Ocean', 'waves', 'Surfing', 'beach'], { title: 'Surfer on a wave', example, earnings: 0.333 }),
    ...create(40, ['surgeon', 'hospital', 'Operation', 'doctor']),
    ...createStrays(200),
    ...create(5, ['photo', '2024']),
  ];
  const { themes, durationMs, model, ...result } = await calculateThemeDiversification({ assets });
  assert.deepEqual(result, {
    version: 4, score: 75, effectiveThemes: 2.6, meaningfulThemes: 3, classifiedAssets: 200, coverage: 50,
    totalAssets: 400, unclassifiedAssets: 200, minimumThemeSize: 5,
  });
  assert.deepEqual(themes.map(({ name, share, classifiedShare }) => [name, share, classifiedShare]), [
    ['Ocean · Waves', 25, 50], ['Bread · Bakery', 15, 30], ['Surgeon · Hospital', 10, 20],
  ]);
  const [{ examples, confidence, ...ocean }, bread] = themes as [typeof themes[0] & object, typeof themes[0] & object];
  assert.deepEqual(ocean, {
    id: 1, name: 'Ocean · Waves', assets: 100, share: 25, classifiedShare: 50, agencies: 1, earnings: 33.3,
    keywords: ['Ocean', 'waves', 'Surfing', 'beach'],
  });
  assert.equal(examples.length, 72);
  assert.deepEqual(examples[0], { ...example, title: 'Surfer on a wave' });
  assert.ok(confidence > 80 && confidence <= 100, `${confidence}`);
  assert.deepEqual([bread.agencies, bread.examples], [2, []]);
});

test('what means the same is one subject, and files may belong to it by their meaning alone', async () => {
  const close = [0.82, Math.sqrt(1 - 0.82 ** 2), 0];
  let disposed = 0;
  const embedder: Embedder = {
    async embed(texts) {
      return texts.map(text => Float64Array.from(
        /sea|deck/.test(text) ? [1, 0, 0] : /ship/.test(text) ? close : /lone/.test(text) ? [0, 0, 1] : [0, -1, 0],
      ));
    },
    async dispose() { disposed += 1; },
  };
  const find = async (assets: ThemeAsset[]) => (await diversify(assets, async () => embedder)).themes
    .map(({ name, assets: count }) => `${name} ${count}`);

  const two = [...create(20, ['sea', 'tide']), ...create(20, ['ship', 'mast'])];
  assert.deepEqual(await find([...two, ...createStrays(60)]), ['Sea · Tide 40']);
  // Alone on its creatives, "deck" has no neighbour among the keywords, and neither has "lonely".
  assert.deepEqual(await find([...two, ...create(9, ['deck']), ...create(9, ['lonely']), ...createStrays(60)]), ['Sea · Tide 49']);
  // A subject of too few files is none, and does not count.
  assert.deepEqual(await find([...create(4, ['tree', 'leaf']), ...create(9, ['deck']), ...createStrays(60)]), []);
  assert.equal(disposed, 3);

  embedder.embed = async () => { throw new Error('broken'); };
  await assert.rejects(find([...two, ...createStrays(60)]), { message: 'broken' });
  assert.equal(disposed, 4);
});

test('the model is not loaded where there can be no theme', async () => {
  const load = () => Promise.reject(new Error('loaded'));
  const { minimumThemeSize, ...few } = await diversify(create(9, ['sea', 'tide']), load);
  assert.deepEqual([minimumThemeSize, few.score, few.totalAssets, few.unclassifiedAssets, few.themes], [undefined, 0, 9, 9, []]);
  const strays = await diversify(createStrays(12), load);
  assert.deepEqual([strays.minimumThemeSize, strays.score, strays.coverage, strays.unclassifiedAssets], [5, 0, 0, 12]);
  assert.equal((await diversify([], load)).coverage, 0);
});
