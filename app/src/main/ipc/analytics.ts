import type { DashboardSale } from '../../shared/dashboard.ts';
import type { SalesAnalyticsFilters } from '../../shared/sales.ts';
import type { Services } from '../services.ts';
import { handleRead } from './channel.ts';

export function registerAnalyticsHandlers({ dashboard, reading, thumbnailCache }: Services): void {
  handleRead('dashboard:get-data', async () => {
    const data = await dashboard.getDashboardData();
    return { ...data, latestSales: await Promise.all(data.latestSales.map(useCachedThumbnail)) };
  });

  // A read model takes of a question what makes sense.
  handleRead('sales:get-analytics', filters =>
    reading.sales.getSalesAnalytics((filters ?? {}) as SalesAnalyticsFilters));

  async function useCachedThumbnail(sale: DashboardSale): Promise<DashboardSale> {
    const { originalFilename, thumbnail } = sale;
    return { ...sale, thumbnail: (await thumbnailCache.resolveThumbnail(originalFilename, thumbnail)) ?? thumbnail };
  }
}
