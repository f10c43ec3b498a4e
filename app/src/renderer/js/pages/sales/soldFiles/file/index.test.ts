/*
 * Drives the sales page in a real shell with made-up answers, from the click on a sold file to
 * what its dialog shows. The fixtures describe one file sold four times by two agencies, and
 * openFile brings each test to the opened dialog. The expected texts follow from those fixtures,
 * so a changed amount, date or spelling has to be carried through to them. The last two tests
 * replace the answer for the details, to check a lost film and answers that come late or empty.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { type PageOptions, openShell } from '../../../../../../../../tests/support/page.ts';
import type { SalesExportPayload } from '../../../../../../shared/sales.ts';
import type {
  SoldFileDetails, SoldFileDetailsQuery, SoldFileItem, SoldFileMetadata, SoldFileTransaction,
} from '../../../../../../shared/soldFiles.ts';

function sell(id: number, agencyId: string, date: string, earnings: number, more: Partial<SoldFileTransaction> = {}) {
  // The first ten characters are the day, both of a full time and of a plain date:
  // 2026-01-10T09:00:00Z gives 2026-01-10.
  return {
    id, agencyId, date, dateKey: date.slice(0, 10), earnings, assetType: 'image', transactionType: 'sale',
    productType: 'Subscription', licenseType: 'Standard', countryCode: null, salesTerritory: null, rightsUsage: null, ...more,
  };
}

/**
 * Oldest first, as the period's code expects. The earnings add up to 12 over 4 sales, which gives
 * the RPD of 3 in the details. Subscription and Subscriptions differ on purpose of the breakdown,
 * which has to count them as one.
 */
const transactions = [
  sell(1, 'adobe', '2026-01-10T09:00:00Z', 3.5, { productType: 'Unknown', licenseType: 'Unknown' }),
  // Getty's country code is that of the account, its territory that of the buyer.
  sell(2, 'getty', '2026-01-20', 2, { countryCode: 'US', salesTerritory: 'United Kingdom (Great Britain)', rightsUsage: 'Print, <b>unlimited</b>' }),
  sell(3, 'getty', '2026-03-02', 0.5, { productType: 'Subscriptions', countryCode: 'US', salesTerritory: 'Worldwide' }),
  sell(4, 'adobe', '2026-03-05T10:00:00Z', 6, { productType: 'on_demand' }),
];

function describeAt(agencyId: string, changes: Partial<SoldFileMetadata>): SoldFileMetadata {
  // The file size is 18 × 1024 × 1024 bytes, so that it is shown as exactly 18 MB.
  return {
    agencyId, title: 'A beach', keywords: [], assetId: '1', uploadDate: '2025-12-24', assetType: 'image', width: 6000, height: 4000,
    duration: null, fps: null, fileSize: 18_874_368, isGenTech: null, modelRelease: null, propertyRelease: null, hasPeople: null,
    isEditorial: null, ...changes,
  };
}

/**
 * The totals are written out, not computed, and have to agree with the transactions: 3.5 + 6 = 9.5
 * for Adobe and 2 + 0.5 = 2.5 for Getty. The photo has a film's address and Getty has no public
 * page, so that the tests can see both left out.
 */
const details: SoldFileDetails = {
  filenameKey: 'beach.jpg', originalFilename: 'Beach.jpg', title: 'A beach', mediaType: 'photos', thumbnailUrl: null,
  videoPreviewUrl: 'https://video.example/beach.mp4', totalEarnings: 12, downloads: 4, rpd: 3, firstUploadDate: '2025-12-24',
  firstSaleDate: '2026-01-10T09:00:00Z', lastSaleDate: '2026-03-05T10:00:00Z', selectedTransaction: null, transactions,
  agencies: [
    { agencyId: 'adobe', assetId: '11', publicUrl: 'https://stock.adobe.com/11', earnings: 9.5, downloads: 2 },
    { agencyId: 'getty', assetId: '22', publicUrl: null, earnings: 2.5, downloads: 2 },
  ],
  metadata: [
    describeAt('adobe', { keywords: ['Beach', 'sunset'] }),
    describeAt('getty', { title: 'Beach at noon', keywords: ['beach', 'Sunset', 'sea'], duration: 1234.5, fileSize: null }),
  ],
};

/**
 * The second card asks for sale 2, by which a test can tell the two requests apart.
 */
const items = [1, 2].map(index => ({
  key: `sale:${index}`, filenameKey: `file-${index}`, title: `File ${index}`, originalFilename: `file-${index}.jpg`,
  thumbnailUrl: null, publicUrl: null, mediaType: 'photos', earnings: 1, downloads: 1, agencies: ['adobe'], milestone: null,
  isSyntheticPayout: false, isHot: false, isVeryHot: false, isRising: false, saleId: index, saleDate: '2026-01-10',
} satisfies SoldFileItem));

/**
 * A test's own answers are spread last and so replace the usual ones.
 */
async function openFile({ answers, ...options }: PageOptions = {}) {
  const opened = await openShell({
    ...options,
    answers: {
      getSales2Assets: () => ({ total: 2, page: 1, pageSize: 20, summary: { earnings: 2, downloads: 2, rpd: 1 }, items }),
      // Picks the clicked sale by its id, so that the first card points out the Adobe sale of 10
      // January.
      getSales2AssetDetails: ({ saleId }: SoldFileDetailsQuery) => (
        { ...details, selectedTransaction: transactions.find(({ id }) => id === saleId) ?? null }),
      ...answers,
    },
  });
  const { page, calls } = opened;
  await page.evaluate(() => window.appRouter.showPage('sales'));
  await page.click('.sold-card >> nth=0');
  return {
    ...opened,
    // Empties the whole log: calls of other members made up to then are dropped too.
    take: (member: string) => calls.splice(0).filter(call => call.member === member).map(({ args }) => args[0]),
  };
}

test('a sale opens its file, whose history can be looked at in several ways', async () => {
  const { page, readTexts, take } = await openFile();
  await page.locator('#asset-overview').waitFor();
  assert.deepEqual(await readTexts('#asset-tiles > div'), [
    'Total earnings US$12.00', 'Downloads 4', 'RPD US$3.00', 'First upload 24 Dec 2025', 'First sale 10 Jan 2026',
    'Latest sale 5 Mar 2026',
  ]);
  assert.deepEqual(await readTexts('#asset-selected'), ['Selected sale Adobe Stock · 10 Jan 2026 · US$3.50 Unknown · Unknown']);
  assert.deepEqual(await readTexts('#asset-picture'), ['No preview'], 'a photo has no film');
  await page.getByRole('button', { name: 'Adobe Stock · 11' }).click();
  assert.deepEqual(take('openAgencyAsset'), ['https://stock.adobe.com/11']);
  // Getty has an asset number but no public address, so only Adobe gets a button.
  assert.equal(await page.locator('#asset-links button').count(), 1);

  const reader = page.locator('.chart-fit:has(#asset-chart)').getByRole('slider');
  const readAxis = async () => (await page.locator('#asset-chart .chart-axis text').allTextContents())[0];
  await reader.focus();
  // Focus starts at the last day, and the arrow then moves to the other agency within that day.
  assert.deepEqual(await readTexts('#asset-chart-tooltip strong'), ['5 Mar · Getty / iStock']);
  await reader.press('ArrowDown');
  assert.deepEqual(await readTexts('#asset-chart-tooltip'), ['5 Mar · Adobe Stock Sales in USD US$6.00 Downloads 1 RPD US$6.00']);
  assert.equal(await readAxis(), 'US$6.00');

  await page.click('#asset-chart-style [value="stackedBars"]');
  await page.click('#asset-chart-metric [value="rpd"]');
  // An average per download can't be stacked, so the choice of RPD has to turn the stacked bars
  // into lines and lock the stacked styles.
  assert.ok(await page.locator('#asset-chart-style [value="lines"].active').isVisible());
  assert.ok(await page.locator('#asset-chart-style [value="stackedLines"]').isDisabled());
  await page.click('#asset-legend [value="adobe"]');
  // Without Adobe the highest value left is Getty's sale of US$2.00.
  assert.equal(await readAxis(), 'US$2.00');

  await page.selectOption('#asset-chart-period', 'custom');
  // Empty fields are filled with the days of the first and the last sale.
  assert.deepEqual(await page.locator('#asset-chart-controls input').evaluateAll(
    fields => fields.map(field => (field as HTMLInputElement).value)), ['2026-01-10', '2026-03-05']);
  // One day before the start, which makes the period invalid.
  await page.fill('#asset-chart-to', '2026-01-09');
  await page.locator('#asset-chart-to').blur();
  assert.deepEqual(await readTexts('#asset-chart-status'), ['Choose a valid start and end date.']);
});

test('the sales of a period are listed and exported', async () => {
  const tables: SalesExportPayload[] = [];
  const { page, readTexts } = await openFile({
    answers: {
      exportSales2History: (table: SalesExportPayload) => {
        // Kept before the error is thrown, so that the payload of the failed PDF can be checked as
        // well.
        tables.push(table);
        if (table.format === 'pdf') throw new Error('disk full');
        // A cancelled export is no failure; the message awaited below comes from the PDF.
        return { canceled: true };
      },
    },
  });
  await page.click('#asset-tabs [value="history"]');
  // The 20 January sale has the code US but a territory that names the United Kingdom, so the
  // territory wins. Worldwide names no country, so the sale of 2 March keeps its US.
  assert.deepEqual(await readTexts('#asset-history-table tbody tr'), [
    '5 Mar 2026 Adobe Stock US$6.00 On demand Standard Unknown',
    '2 Mar 2026 Getty / iStock US$0.50 Subscriptions Standard United States',
    '20 Jan 2026 Getty / iStock US$2.00 Subscription Standard United Kingdom',
    '10 Jan 2026 Adobe Stock US$3.50 Unknown Unknown Unknown',
  ]);
  await page.selectOption('#asset-history-period', 'custom');
  // Only the start is changed; the end was filled in as 5 March. The start day itself counts, so
  // the sale of 20 January stays and that of 10 January goes.
  await page.fill('#asset-history-from', '2026-01-20');
  await page.locator('#asset-history-from').blur();
  await page.click('#asset-history-exports [value="csv"]');
  await page.click('#asset-history-exports [value="pdf"]:enabled');
  await page.getByText('Export failed. Please try again.').waitFor();
  // Relies on the order of the clicks above: CSV first, then PDF.
  const [csv, pdf] = tables;
  assert.deepEqual(csv, {
    format: 'csv', title: 'Beach.jpg', period: '20 Jan 2026 — 5 Mar 2026',
    headers: ['Date', 'Agency', 'Sales in USD', 'Product', 'Licence', 'Country'],
    rows: [
      ['2026-03-05T10:00:00Z', 'Adobe Stock', '6.00', 'on_demand', 'Standard', 'Unknown'],
      ['2026-03-02', 'Getty / iStock', '0.50', 'Subscriptions', 'Standard', 'US'],
      ['2026-01-20', 'Getty / iStock', '2.00', 'Subscription', 'Standard', 'United Kingdom (Great Britain)'],
    ],
  });
  assert.deepEqual(pdf!.rows, [
    ['5 Mar 2026', 'Adobe Stock', 'US$6.00', 'On demand', 'Standard', 'Unknown'],
    ['2 Mar 2026', 'Getty / iStock', 'US$0.50', 'Subscriptions', 'Standard', 'United States'],
    ['20 Jan 2026', 'Getty / iStock', 'US$2.00', 'Subscription', 'Standard', 'United Kingdom'],
  ]);
});

test('the breakdown groups the sales, and each ring has its own measure', async () => {
  const { page, readTexts } = await openFile();
  await page.click('#asset-tabs [value="breakdown"]');
  const legends = () => readTexts('.asset-part ul');
  assert.deepEqual(await readTexts('.asset-part h3'), ['Product type', 'Licence type · Adobe Stock', 'Licence type · Getty / iStock']);
  // Two of four sales are subscriptions once both spellings are joined, hence 50%. Unknown and On
  // demand have one each and stay in the order of their sales.
  assert.deepEqual(await legends(), ['Subscription 50% Unknown 25% On demand 25%', 'Unknown 50% Standard 50%', 'Standard 100%']);
  await page.locator('.chart-slice').first().focus();
  assert.deepEqual((await readTexts('.asset-ring p')).slice(0, 1), ['Subscription · 50% · US$2.50 · 2 Downloads']);
  await page.getByRole('button', { name: 'Downloads ↔' }).first().click();
  // By earnings the shares are 6, 3.5 and 2.5 of 12. The second ring still counts downloads: by
  // earnings, Standard would lead there with 6 of 9.5.
  assert.deepEqual((await legends()).slice(0, 2), ['On demand 50% Unknown 29.2% Subscription 20.8%', 'Unknown 50% Standard 50%']);
  // The tags in the usage rights have to appear as plain characters, not as bold text.
  assert.deepEqual(await readTexts('#asset-breakdown tbody tr'), [
    'Unknown 50.0% 2 downloads US$9.50', 'United Kingdom 25.0% 1 download US$2.00', 'United States 25.0% 1 download US$0.50',
    '20 Jan 2026 Getty / iStock Print, <b>unlimited</b>',
  ]);
  await page.keyboard.press('Escape');
  await page.click('.sold-card >> nth=1');
  await page.click('#asset-tabs [value="breakdown"]');
  // The other file's ring starts with earnings, since the measure is remembered by ring and not by
  // file.
  assert.deepEqual((await legends())[0], 'On demand 50% Unknown 29.2% Subscription 20.8%');

  await page.click('#asset-tabs [value="metadata"]');
  // The titles differ and so name their agencies, while the upload date is the same and stands
  // alone. Duration and file size are each known to one agency only, which needs no name either.
  assert.deepEqual(await readTexts('.asset-metadata > *'), [
    'Asset', 'Beach.jpg', 'Title', 'A beach (Adobe Stock)', 'Beach at noon (Getty / iStock)', 'Upload date', '24 Dec 2025',
    'Type', 'Image', 'Dimensions', '6000 × 4000', 'Duration / FPS', '1,234.5 / —', 'File size', '18 MB', 'Keywords', 'beach, Sunset, sea',
  ]);
});

test('a film that its agency has taken away leaves the picture', async () => {
  // This media type contains the word video, so the film is tried. Its address can't be reached,
  // and without a thumbnail the substitute is the missing picture.
  const { page } = await openFile({ answers: { getSales2AssetDetails: () => ({ ...details, mediaType: 'ai-videos' }) } });
  await page.locator('#asset-picture .picture-missing').waitFor();
  assert.equal(await page.locator('#asset-picture video').count(), 0);
});

test('a file that was left is not shown in the place of another, and one that is gone says so', async () => {
  // Holds the first file's answer back until the test lets it go.
  const late: (() => void)[] = [];
  const { page, readTexts } = await openFile({
    answers: {
      getSales2AssetDetails: async ({ saleId }: SoldFileDetailsQuery) => {
        if (saleId === 2) return null;
        await new Promise<void>(resolve => { late.push(resolve); });
        return { ...details, title: 'Late' };
      },
    },
  });
  // The title is there before any answer, because it is taken from the list's item.
  assert.deepEqual(await readTexts('#asset-title, #asset-status'), ['File 1', 'Loading asset details…']);
  await page.keyboard.press('Escape');
  await page.click('.sold-card >> nth=1');
  // The first file's answer arrives while the second is open; its title, Late, must not appear.
  late[0]!();
  await page.getByText('Could not load asset details.').waitFor();
  assert.deepEqual(await readTexts('#asset-title'), ['File 2']);
});
