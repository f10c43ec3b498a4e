import { FILE_MEDIA, HOT_SALES_PERIODS, type HotSalesQuery } from '../../shared/hotSales.ts';
import { sanitizeAgency } from '../portfolio/values.ts';

/** A question as it is answered: nothing is missing in it. */
export type HotSalesSelection = Required<HotSalesQuery>;

/** What a page sends is taken as far as it makes sense. */
export function readQuery(query: HotSalesQuery): HotSalesSelection {
  return {
    view: query.view === 'hot' ? 'hot' : 'first',
    agency: sanitizeAgency(query.agency),
    media: FILE_MEDIA.find(media => media === query.media) ?? 'all',
    period: HOT_SALES_PERIODS.find(period => period === query.period) ?? '12m',
    metric: query.metric === 'downloads' ? 'downloads' : 'earnings',
    limit: Number(query.limit) === 20 ? 20 : 10,
  };
}
