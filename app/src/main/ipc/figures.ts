import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

import { openExternal } from '../../platform/index.ts';
import type { HotSalesFilesQuery, HotSalesQuery } from '../../shared/hotSales.ts';
import type { KeywordDetailsQuery, KeywordQuery, KeywordSeasonalityQuery } from '../../shared/keywords.ts';
import type { PortfolioSearchQuery } from '../../shared/portfolio.ts';
import type { PortfolioTrendsQuery } from '../../shared/portfolioTrends.ts';
import type { SalesAnalyticsFilters } from '../../shared/sales.ts';
import type { SalesStatsQuery, UnattributedPayoutsQuery } from '../../shared/salesStats.ts';
import type { SoldFileDetailsQuery, SoldFilesQuery } from '../../shared/soldFiles.ts';
import type { UploadStatsQuery } from '../../shared/uploadStats.ts';
import { getRuntimeState } from '../agencies/agencyState.ts';
import { handleRead, handleRequest } from '../common/channel.ts';
import { pagesFolder } from '../common/paths.ts';
import { exportPortfolioHealthPdf } from '../exports/chartPdfExport.ts';
import { exportKeywordAnalysis } from '../exports/keywordAnalysisExport.ts';
import { exportAgencyPortfolio, exportAllUniquePortfolio } from '../exports/portfolioExport.ts';
import { exportSalesHistory } from '../exports/salesHistoryExport.ts';
import { exportUnattributedPayouts } from '../exports/salesStatsExport.ts';
import type { Services } from '../services/index.ts';
import { requireMainWindowSender } from '../windows/senderRules.ts';
import { requireAgencyId, requireAssetAddress, requirePlainObject } from './arguments.ts';
import { createPictures } from './pictures.ts';

export function registerFigureHandlers({ dashboard, keywordThemes, reading, thumbnailCache }: Services): void {
  const { showCached, waitForPicture } = createPictures(thumbnailCache);

  handleRead('dashboard:get-data', async () => {
    const data = await dashboard.getDashboardData();
    const latestSales = data.latestSales.map(async sale => {
      return { ...sale, thumbnail: await thumbnailCache.waitForThumbnail(sale.originalFilename, sale.thumbnail) };
    });
    return { ...data, latestSales: await Promise.all(latestSales) };
  });

  // The read models themselves leave out what makes no sense in a question.
  handleRead('sales:get-analytics', filters =>
    reading.sales.getSalesAnalytics((filters ?? {}) as SalesAnalyticsFilters));

  handleRead('sales2:get-assets', async query => {
    const page = await reading.soldFiles.getSalesAssets((query ?? {}) as SoldFilesQuery);
    return { ...page, items: await Promise.all(page.items.map(showCached)) };
  });

  handleRead('sales2:get-asset-details', async query => {
    const details = await reading.soldFiles.getAssetDetails((query ?? {}) as SoldFileDetailsQuery);
    return details && showCached(details);
  });

  handleRead('hot-sales:get-overview', query => reading.hotSales.getOverview((query ?? {}) as HotSalesQuery));

  handleRead('hot-sales:get-files', query => reading.hotSales.getFiles((query ?? {}) as HotSalesFilesQuery));

  handleRequest('sales2:export-history', (event, payload) => {
    requireMainWindowSender(event, 'export sales history');
    return exportSalesHistory(event.window, requirePlainObject(payload, 'Sales history export options'));
  });

  handleRequest('sales2:open-agency-asset', async (event, address) => {
    requireMainWindowSender(event, 'open agency asset');
    await openExternal(requireAssetAddress(address));
    return true;
  });

  handleRead('sales-stats:get', query => reading.salesStats.getSalesStats((query ?? {}) as SalesStatsQuery));

  handleRead('sales-stats:get-map', () => readFile(join(pagesFolder, 'Media', 'sales', 'world-map-cc0.svg'), 'utf8'));

  handleRequest('sales-stats:export-unattributed', async (event, query) => {
    requireMainWindowSender(event, 'export unattributed payouts');
    const filters = (typeof query === 'object' && query !== null ? query : {}) as Partial<UnattributedPayoutsQuery>;
    return exportUnattributedPayouts(event.window, await reading.salesStats.getSalesStats(filters), filters);
  });

  handleRead('portfolio:get-overview', () => reading.portfolio.getOverview());

  handleRead('portfolio:get-distributions', agencyId => reading.portfolio.getDistributions(agencyId));

  handleRead('portfolio:search-assets', async query => {
    const page = await reading.portfolio.searchAssets((query ?? {}) as PortfolioSearchQuery);
    return { ...page, items: await Promise.all(page.items.map(waitForPicture)) };
  });

  handleRead('portfolio:get-asset-details', async query => {
    const details = await reading.portfolio.getAssetDetails((query ?? {}) as { key?: unknown });
    return details && waitForPicture(details);
  });

  handleRequest('portfolio:export', (event, options) => {
    requireMainWindowSender(event, 'export agency portfolio');
    const { agencyId, format } = requirePlainObject(options, 'Portfolio export options');
    const id = requireAgencyId(agencyId);
    if (format !== 'csv') throw new Error('Portfolio export format must be CSV.');
    return exportAgencyPortfolio(event.window, reading.portfolio, id);
  });

  handleRequest('portfolio:export-all', event => {
    requireMainWindowSender(event, 'export all portfolios');
    return exportAllUniquePortfolio(event.window, reading.portfolio, getRuntimeState());
  });

  handleRead('uploads:get-stats', query => reading.uploadStats.getUploadStats((query ?? {}) as UploadStatsQuery));

  handleRead('keywords:get-analysis', query => reading.keywords.getKeywordAnalysis((query ?? {}) as KeywordQuery));

  handleRead('keywords:get-details', query => reading.keywords.getKeywordDetails((query ?? {}) as KeywordDetailsQuery));

  handleRead('keywords:get-seasonality', query =>
    reading.keywords.getKeywordSeasonality((query ?? {}) as KeywordSeasonalityQuery));

  handleRead('keywords:get-themes', () => reading.keywordThemes.getKeywordThemes());

  handleRead('keywords:get-theme-examples', async themeId =>
    Promise.all((await reading.keywordThemes.getKeywordThemeExamples(themeId)).map(waitForPicture)));

  handleRequest('keywords:calculate-themes', event => {
    requireMainWindowSender(event, 'calculate keyword themes');
    return keywordThemes.calculateKeywordThemes();
  });

  handleRequest('keywords:export', async (event, query) => {
    requireMainWindowSender(event, 'export keyword analysis');
    return exportKeywordAnalysis(event.window, await reading.keywords.getKeywordExport((query ?? {}) as KeywordQuery));
  });

  handleRead('sales-health:get', query =>
    reading.portfolioTrends.getPortfolioHealth((query ?? {}) as PortfolioTrendsQuery));

  handleRequest('sales-health:export-pdf', (event, chart) => {
    requireMainWindowSender(event, 'export portfolio trends');
    return exportPortfolioHealthPdf(event.window, requirePlainObject(chart, 'Portfolio trends export options'));
  });
}
