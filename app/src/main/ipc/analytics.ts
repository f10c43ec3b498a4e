import type { SalesAnalyticsFilters } from '../../shared/sales.ts';
import { exportSalesHistory } from '../salesHistoryExport.ts';
import type { Services } from '../services.ts';
import { requirePlainObject } from './arguments.ts';
import { handleRead, handleRequest } from './channel.ts';
import { requireMainWindowSender } from './senderRules.ts';

export function registerAnalyticsHandlers({ dashboard, reading, thumbnailCache }: Services): void {
  handleRead('dashboard:get-data', async () => {
    const data = await dashboard.getDashboardData();
    const latestSales = data.latestSales.map(async sale => {
      return { ...sale, thumbnail: await thumbnailCache.waitForThumbnail(sale.originalFilename, sale.thumbnail) };
    });
    return { ...data, latestSales: await Promise.all(latestSales) };
  });

  // A read model takes of a question what makes sense.
  handleRead('sales:get-analytics', filters =>
    reading.sales.getSalesAnalytics((filters ?? {}) as SalesAnalyticsFilters));

  handleRequest('sales2:export-history', (event, payload) => {
    requireMainWindowSender(event, 'export sales history');
    return exportSalesHistory(event.window, requirePlainObject(payload, 'Sales history export options'));
  });
}
