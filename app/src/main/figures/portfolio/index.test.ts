/*
 * Runs the portfolio repository against one test database that all tests share. Each test stores
 * more records and then checks the answers, so later expectations rest on what earlier tests have
 * stored, and the order of the tests matters. Most of the checks follow one file, the sunset
 * photo, which three agencies hold under differently written names. They trace it from the overlap
 * through cards, search and details to the CSV exports.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import type { AgencyId } from '../../../shared/agencies.ts';
import { parseCsv } from '../../common/csv.ts';
import { saveAccountSummarySnapshot, saveAssets, savePortfolioSnapshot } from '../../database/assetDatabase.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { storeRecords } from '../../database/testStore.ts';
import { createPortfolioRepository } from './index.ts';

/**
 * Opened once for the whole run and not emptied between tests. A record added to one test can
 * therefore change the counts that a later one expects.
 */
const db = openTestDatabase();
/**
 * The repository gets this clock through a closure, so a test moves time on for it by changing the
 * variable.
 */
let time = 1_800_000_000_000;
const portfolio = createPortfolioRepository(db, () => time);
const getAgency = (id: AgencyId) => portfolio.getOverview().agencies.find(agency => agency.id === id)!;
const getOverlap = (id: AgencyId) => portfolio.getOverview().overlap.agencies.find(agency => agency.id === id)!;
const search = (query: string, more = {}) => portfolio.searchAssets({ query, ...more });
/**
 * Turns the rows into an object of counts by label. A check then compares labels and counts, but
 * not the order of the rows.
 */
const getCard = (id: string, agency = 'all') => {
  const { known, unknown, rows } = portfolio.getDistributions(agency).cards.find(card => card.id === id)!;
  return { known, unknown, rows: Object.fromEntries(rows.map(({ label, count }) => [label, count])) };
};
/**
 * With `ignoreBOM` the decoder leaves a byte order mark in the text, so `parseCsv` is given the
 * file just as it would be imported.
 */
const readFile = (file: Uint8Array) => parseCsv(new TextDecoder('utf-8', { ignoreBOM: true }).decode(file));

test('an empty store has nothing of everything', () => {
  const { agencies, overlap } = portfolio.getOverview();
  assert.deepEqual(agencies.map(({ id, counts, lifetimeEarnings }) => [id, counts.total, lifetimeEarnings]), [
    ['adobe', 0, null], ['shutterstock', 0, null], ['getty', 0, null], ['pond5', 0, null], ['depositphotos', 0, null],
    ['dreamstime', 0, null],
  ]);
  // The reported total is 0 here and not null, so the number of missing files is 0 as well.
  assert.deepEqual([overlap.matchableUniqueAssets, overlap.agencies[2]!.missingFromDatabase], [0, 0]);
  // An agency that nobody knows is answered as if all were asked for. Every card is still there,
  // but without rows.
  const { assetCount, cards } = portfolio.getDistributions('nobody');
  assert.deepEqual([assetCount, cards.length, cards.flatMap(({ rows }) => rows)], [0, 11, []]);
  assert.throws(() => createPortfolioRepository(undefined as never), /requires an open database/);
});

test('files are found again at other agencies by their names', async () => {
  await storeRecords('adobe', { items: [
    { id: 1, originalName: 'Sunset.JPG', title: 'Sunset 50% off', keywords: ['sea', { keyword: 'Sunset' }], creationDate: '2024-03-01', width: 6000, height: 4000 },
    { id: 2, originalName: 'robot.eps', title: 'Robot', isGenTech: true },
    { id: 3, originalName: 'robot.mov', title: 'Robot walks', isGenTech: true },
    { id: 4, title: 'Nameless' },
    { id: 5, originalName: 'gone.jpg', title: 'Gone', status: 'Rejected' },
    { id: 6, originalName: '1.jpg', title: 'One' },
  ] });
  // The second record stands for no file. It must stay out of the stored items, which is why a
  // later test finds 2 of 3 reported files missing: only `s1` counts.
  await storeRecords('shutterstock', { items: [
    { sourceId: 's1', originalFilename: 'shoots/sunset.jpg', uploadedDate: '2024-03-02', isEditorial: false, keywords: ['sunset', 'evening'] },
    { sourceId: '__shutterstock_unlimited__', originalFilename: 'Unlimited' },
  ] });
  // Two items of one agency share the name `1.jpg`, so that name cannot tell which of them is the
  // `1.jpg` at Adobe Stock. All three stay separate files.
  await storeRecords('depositphotos', { items: [
    { sourceId: 'd1', filename_orig: '1.jpg', title: 'First' }, { sourceId: 'd2', filename_orig: '1.jpg', title: 'Second' },
    { sourceId: 'd3', filename_orig: 'SUNSET.jpg', title: '=Evening', isEditorial: true, itemUrl: 'https://depositphotos.com/d3' },
  ] });
  const { overlap } = portfolio.getOverview();
  // The sunset file is at three agencies. The five at one agency are `robot.eps`, `robot.mov` and
  // the three called `1.jpg`.
  assert.deepEqual(overlap.coverage, { one: 5, two: 0, three: 1, four: 0 });
  assert.deepEqual([overlap.matchableUniqueAssets, overlap.unmatchedAssetRecords], [6, 1]);
  const { stored, matchable, unmatched, exclusive, shared, partners } = getOverlap('adobe');
  // Of the six Adobe Stock items the rejected one does not count, which leaves 5. The nameless one
  // cannot be matched, which leaves 4, and only the sunset photo is shared.
  assert.deepEqual([stored, matchable, unmatched, exclusive, shared], [5, 4, 1, 3, 1]);
  assert.deepEqual(partners, { shutterstock: 1, depositphotos: 1 });
  assert.deepEqual([getAgency('adobe').counts.aiPhotos, getAgency('adobe').counts.aiVideos], [1, 1]);
});

test('accounts show what the newest snapshots and all sales say', async () => {
  const sale = { saleDate: '2025-01-01', currencyCode: 'USD' };
  // The first two sales make 2 + 5 = 7 in earnings, and the payout of 9 is left out. The
  // subscription sale adds money but no download, so there is 1 download.
  await storeRecords('shutterstock', { sales: [
    { ...sale, transactionId: 1, sourceAssetId: 's1', earnings: 2, transactionType: 'sale' },
    { ...sale, transactionId: 2, sourceAssetId: '__shutterstock_unlimited_subscription_images__', earnings: 5, transactionType: 'sale' },
    { ...sale, transactionId: 3, sourceAssetId: 's1', earnings: 9, transactionType: 'Payout' },
  ] });
  savePortfolioSnapshot('shutterstock', { total: 7, scrapedAt: '2026-05-01T00:00:00Z' });
  // This snapshot is saved later but has the earlier `scrapedAt`, and its total of 3 is the one
  // expected: the order of saving decides. Its size is a number written as text, and a count that
  // is no number has to become null.
  savePortfolioSnapshot('shutterstock', { portfolioSize: '3', photoCount: 2, videos: 'many' as never, scrapedAt: '2026-04-01T00:00:00Z' });
  // The 40 illustrations include the 15 vectors, so 25 are expected as illustrations. Then 100 +
  // 25 + 15 + 5 gives the total of 145.
  savePortfolioSnapshot('getty', { portfolioSize: 145, photoCount: 100, illustrationCount: 40, vectorCount: 15, videoCount: 5 });
  savePortfolioSnapshot('pond5', { total: 36 });
  // The words `null` and `undefined` inside texts must not pass for a name or an address. The
  // artist name becomes null, and the profile link falls back to another page.
  saveAccountSummarySnapshot('adobe', { contributorId: 77, contributorName: 'null', publicProfileUrl: 'https://stock.example/undefined' });
  saveAccountSummarySnapshot('pond5', { contributorName: 'mara', publicProfileUrl: 'https://Pond5.example/artist/mara' });
  time += 30_000;

  const { lifetimeEarnings, lifetimeDownloads, artistName, counts } = getAgency('shutterstock');
  assert.deepEqual([lifetimeEarnings, lifetimeDownloads, artistName], [7, 1, 'Contributor profile']);
  assert.deepEqual([counts.total, counts.photos, counts.videos, counts.aiPhotos], [3, 2, null, null]);
  assert.deepEqual([counts.illustrations, counts.vectors], [null, null], 'the agency counts its drawings among the photos');
  const { total, photos, illustrations, vectors, videos } = getAgency('getty').counts;
  assert.deepEqual([total, photos, illustrations, vectors, videos], [145, 100, 25, 15, 5]);
  const pond5 = getAgency('pond5').counts;
  assert.deepEqual([pond5.total, pond5.photos, pond5.videos], [36, null, null], 'the agency tells only the total');
  assert.deepEqual([getOverlap('shutterstock').reported, getOverlap('shutterstock').missingFromDatabase], [3, 2]);
  assert.deepEqual([getAgency('adobe').artistName, getAgency('adobe').contributorId], [null, '77']);
  assert.match(getAgency('adobe').links.profile, /\/contributor$/);
  // The host is expected in small letters, while the rest of the address stays as it was stored.
  assert.equal(getAgency('pond5').links.profile, 'https://pond5.example/artist/mara');
});

test('a file counts once, with what any agency knows of it', () => {
  assert.deepEqual(getCard('content'), { known: 7, unknown: 0, rows: { Photo: 5, Vector: 1, 'AI video': 1 } });
  // Only the five photos are asked for their dimensions. Adobe Stock gives those of the sunset
  // photo, and the other four have none.
  assert.deepEqual(getCard('photoDimensions'), { known: 1, unknown: 4, rows: { '6000 × 4000': 1 } });
  // Adobe Stock tells most of the file, but not whether it is editorial.
  assert.deepEqual(getCard('releases').rows, { Commercial: 1 });
  // Depositphotos stored no size for any of its three files. The ratio comes from the 6000 × 4000
  // that Adobe Stock has for the sunset photo.
  assert.deepEqual(getCard('photoRatio', 'depositphotos'), { known: 1, unknown: 2, rows: { '3:2': 1 } });
  // Here the agency's own record leads, so its editorial flag wins. Over all agencies the
  // Shutterstock record is asked first, and that one says commercial.
  assert.deepEqual(getCard('releases', 'depositphotos').rows, { Editorial: 1 });
  assert.equal(portfolio.getDistributions('depositphotos').assetCount, 3);
});

test('a search finds files by any text that an agency has of them', () => {
  const found = (query: string, more = {}) => search(query, more).items.map(({ title }) => title);
  // The signs `%` and `_` must be searched for as they are. As wildcards of SQL they would match
  // nearly every file.
  assert.deepEqual(found('50%'), ['Sunset 50% off']);
  assert.deepEqual(found('_'), []);
  assert.deepEqual(found('EVENING', { agency: 'shutterstock' }), ['Sunset 50% off']);
  // The id at one agency finds the file too, although the title shown comes from another agency.
  assert.deepEqual(found('d3'), ['Sunset 50% off']);
  assert.deepEqual(found('gone'), []);
  assert.deepEqual(found('robot', { media: 'images' }), ['Robot']);
  // Each goes on from the one before, but letters fold only from A to Z.
  assert.deepEqual(['rob', 'robot W', 'ROBOT w', 'robot wé'].map(text => found(text).length), [2, 1, 1, 0]);
  // The agency narrows which files are found, not which agencies are listed for them. The page may
  // come as text.
  const [item] = search('sunset', { agency: 'depositphotos', page: '1' }).items;
  assert.deepEqual(item!.agencies.map(({ id, assetId }) => [id, assetId]), [
    ['adobe', '1'], ['shutterstock', 's1'], ['depositphotos', 'd3'],
  ]);
  assert.deepEqual([search('nameless').items[0]!.key, search('nameless').items[0]!.missingMetadata], [
    'adobe:4', ['filename', 'keywords', 'dimensions'],
  ]);
  // A page after the last one is empty but still tells the total. A blank query finds nothing and
  // goes back to page 1.
  assert.deepEqual([search('sunset', { page: 2 }).total, search('sunset', { page: 2 }).items], [1, []]);
  assert.deepEqual([search('  ', { page: 3 }).page, search(' ').total], [1, 0]);
});

test('the details of a file have a listing for each agency, as it is stored', () => {
  const details = portfolio.getAssetDetails({ key: ' sunset.jpg ' })!;
  // Nothing is filled in from other agencies here: keywords keep their stored form, and a flag is
  // 1, 0 or null when the agency does not tell.
  assert.deepEqual(details.agencies.map(({ agencyId, uploadDate, keywords, isEditorial }) => (
    [agencyId, uploadDate, keywords, isEditorial])), [
    ['adobe', '2024-03-01', ['sea', { keyword: 'Sunset' }], null],
    ['shutterstock', '2024-03-02', ['sunset', 'evening'], 0],
    ['depositphotos', null, null, 1],
  ]);
  // A file without a name, or with a name that its agency has twice, gets a key made from its
  // agency and id.
  for (const key of ['adobe:4', 'item:depositphotos:d2']) assert.equal(portfolio.getAssetDetails({ key })!.key, key);
  // `1.jpg` is no key, because two items at one agency have that name. Rejected items have no
  // details under either form of key.
  for (const key of ['1.jpg', 'gone.jpg', 'adobe:5', '', undefined]) assert.equal(portfolio.getAssetDetails({ key }), null);
});

test('an exported portfolio has its gaps filled, and its files in order', () => {
  const { columns, rows } = readFile(portfolio.createAgencyFile('depositphotos'));
  assert.equal(columns.length, 21);
  // The apostrophe before `=Evening` keeps a spreadsheet from reading the title as a formula.
  // Width and keywords come from the Adobe Stock record of the same file.
  assert.deepEqual(rows.map(row => [row['Original filename'], row.Title, row['Width px'], row.Editorial, row.Keywords]), [
    ['1.jpg', 'First', '', '', ''], ['1.jpg', 'Second', '', '', ''], ['SUNSET.jpg', "'=Evening", '6000', 'Yes', 'sea, Sunset'],
  ]);
  // The other agency's name has a folder in it: it is the same file, but fills no gap.
  assert.equal(portfolio.getAgencyPortfolio('adobe').assets[0]!.isEditorial, 1);
  // Five rows for six stored items, since the rejected one is not exported.
  assert.deepEqual(readFile(portfolio.createAgencyFile('adobe')).rows.map(row => row['Media type']), [
    'Photo', 'Photo', 'Vector', 'AI video', 'Photo',
  ]);
  assert.throws(() => portfolio.createAgencyFile('nobody'), /^Error: Unsupported portfolio agency\.$/);
});

test('the files of all agencies stand there once, with what each agency says', () => {
  // Agencies may come in any order, twice or unknown. The columns below show that each known one
  // is used once, in the fixed order of the agencies.
  const file = portfolio.createUniqueFile(['depositphotos', 'adobe', 'adobe', 'nobody', 'shutterstock']);
  assert.deepEqual([...file.subarray(0, 3)], [0xef, 0xbb, 0xbf]);
  const { columns, rows } = readFile(file);
  assert.deepEqual(columns.slice(0, 5), ['Original filename', 'Adobe Stock', 'Shutterstock', 'Depositphotos', 'Title']);
  const sunset = rows.find(row => row['Original filename'] === 'Sunset.JPG')!;
  // Adobe Stock says nothing about editorial use, so its gap takes the Yes of Depositphotos, while
  // Shutterstock keeps its own No. Keywords are joined without regard to case: `sunset` adds
  // nothing to `Sunset`, but `evening` is new.
  assert.deepEqual([sunset['Adobe Stock'], sunset.Shutterstock, sunset.Editorial, sunset['Upload date'], sunset.Keywords], [
    '✓', '✓', 'Yes (Adobe Stock, Depositphotos); No', 'Adobe Stock: 2024-03-01; Shutterstock: 2024-03-02',
    'sea, Sunset, evening',
  ]);
  // The same seven files as in the content card: the sunset photo once, two robots, the nameless
  // one and three called `1.jpg`.
  assert.equal(rows.length, 7);
  assert.throws(() => portfolio.createUniqueFile([]), /^Error: At least one logged-in agency is required/);
});

test('a search in the middle of a refresh finds the same file again after it', async () => {
  saveAssets('adobe', [{ id: 21, originalName: 'zebra.jpg', title: 'Zebra' }]);
  // `saveAssets` alone does not make the new file findable, and the keys of the old files must not
  // change meanwhile. `storeRecords` without any records is enough to bring it in.
  assert.deepEqual([search('nameless').items[0]!.key, search('zebra').total], ['adobe:4', 0]);
  await storeRecords('adobe', {});
  assert.deepEqual([search('nameless').items[0]!.key, search('zebra').total], ['adobe:4', 1]);
});

test('a drawing is one at every agency, though most call it an image', async () => {
  const name = 'owl drawing.jpg';
  await storeRecords('shutterstock', { items: [{ sourceId: 's9', originalFilename: name, mediaType: 'photo' }] });
  await storeRecords('adobe', { items: [
    { id: 31, originalName: name, title: 'Owl', contentType: 1, isIllustrative: true },
    { id: 32, originalName: 'owl.jpg', title: 'Owl', contentType: 1, isIllustrative: false },
  ] });
  const [photo, drawing] = search('owl').items;
  assert.deepEqual([photo!.mediaType, drawing!.mediaType], ['Photo', 'Illustration']);
  // A found item can be passed on as it is, since `getAssetDetails` takes only its key.
  // Shutterstock called the file a photo, but its listing follows what Adobe Stock knows.
  assert.deepEqual(
    portfolio.getAssetDetails(drawing!)!.agencies.map(({ assetType }) => assetType), ['Illustration', 'Illustration'],
  );
  for (const agency of ['all', 'shutterstock']) assert.equal(getCard('content', agency).rows.Illustration, 1);
  const { rows } = readFile(portfolio.createAgencyFile('shutterstock'));
  assert.equal(rows.find(row => row['Original filename'] === name)!['Media type'], 'Illustration');
});

test('a found file lacks only what no agency tells, and was uploaded when the first one got it', async () => {
  await storeRecords('pond5', { items: [{ sourceId: 'p1', originalName: 'reef.jpg', dateUploaded: '2024-05-02' }] });
  await storeRecords('adobe', { items: [
    { id: 41, originalName: 'reef.jpg', title: 'Reef', creationDate: '2024-05-01', width: 3000, height: 2000 },
  ] });
  // Pond5 was stored first, yet the earlier date of Adobe Stock is expected. The size is known
  // from there too, so only the keywords are missing.
  const { title, uploadDate, missingMetadata } = search('reef').items[0]!;
  assert.deepEqual([title, uploadDate, missingMetadata], ['Reef', '2024-05-01', ['keywords']]);
});
