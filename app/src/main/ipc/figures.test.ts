import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';

import { answerRequest } from '../../platform/messages.ts';
import { setPagesFolder } from '../../platform/ownPages.ts';
import type { MessageSender } from '../../platform/types.ts';
import type { DashboardData } from '../../shared/dashboard.ts';
import type { PortfolioAssetDetails, PortfolioSearchPage } from '../../shared/portfolio.ts';
import type { SoldFilesPage } from '../../shared/soldFiles.ts';
import { pagesFolder, shellPage } from '../common/paths.ts';
import { createTestFolder, openTestDatabase } from '../database/assetDb/testDatabase.ts';
import type { Services } from '../services/index.ts';
import { createThumbnailCache } from '../thumbnailCache/index.ts';
import { registerFigureHandlers } from './figures.ts';

const folder = createTestFolder();
writeFileSync(join(folder, 'harbour.jpg'), Buffer.from([0xff, 0xd8, 0xff]));
const latestSales = [
  { originalFilename: 'Harbour.jpg', thumbnail: 'https://pictures.example/1.jpg' },
  { originalFilename: '__payout__', thumbnail: './Media/sales/payout.svg' },
  { originalFilename: null, thumbnail: null },
];
const items = latestSales.map(({ originalFilename, thumbnail: thumbnailUrl }) => ({ originalFilename, thumbnailUrl }));
const shown = ['pallorin-thumbnail://cache/harbour.jpg', './Media/sales/payout.svg', null];

registerFigureHandlers({
  dashboard: { getDashboardData: async () => ({ appName: 'Brindlemark', latestSales }) },
  reading: {
    soldFiles: { getSalesAssets: async () => ({ total: 3, items }), getAssetDetails: async () => null },
    portfolio: { searchAssets: async () => ({ total: 3, items }), getAssetDetails: async () => items[0] },
  },
  thumbnailCache: createThumbnailCache(openTestDatabase(), folder),
} as unknown as Services);
setPagesFolder(pagesFolder);
const sender = { frame: { isMain: true, url: String(pathToFileURL(shellPage)) } } as MessageSender;

test('the latest sales come with their cached pictures, and with the given address where there is none', async () => {
  const data = (await answerRequest(sender, 'dashboard:get-data', [])) as DashboardData;
  assert.equal(data.appName, 'Brindlemark');
  assert.deepEqual(data.latestSales.map(({ thumbnail }) => thumbnail), shown);
});

test('so do the sold files', async () => {
  const page = (await answerRequest(sender, 'sales2:get-assets', [])) as SoldFilesPage;
  assert.deepEqual([page.total, page.items.map(({ thumbnailUrl }) => thumbnailUrl)], [3, shown]);
  assert.equal(await answerRequest(sender, 'sales2:get-asset-details', []), null);
});

test('so do the files of the portfolio', async () => {
  const page = (await answerRequest(sender, 'portfolio:search-assets', [])) as PortfolioSearchPage;
  assert.deepEqual(page.items.map(({ thumbnailUrl }) => thumbnailUrl), shown);
  const details = (await answerRequest(sender, 'portfolio:get-asset-details', [])) as PortfolioAssetDetails;
  assert.equal(details.thumbnailUrl, shown[0]);
});

test('no other window than the main one has files written or themes calculated', async () => {
  const sender = { frame: { isMain: true, url: String(pathToFileURL(shellPage)) } } as MessageSender;
  for (const [request, action] of [
    ['sales2:export-history', 'export sales history'],
    ['portfolio:export', 'export agency portfolio'],
    ['portfolio:export-all', 'export all portfolios'],
    ['sales-health:export-pdf', 'export portfolio trends'],
    ['keywords:export', 'export keyword analysis'],
    ['keywords:calculate-themes', 'calculate keyword themes'],
  ] as const) {
    await assert.rejects(answerRequest(sender, request, [{}]), { message: `Invalid sender for ${action}.` });
  }
});
