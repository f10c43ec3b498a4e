import { FILE_MEDIA, HOT_SALES_PERIODS, type HotSalesMedia, type HotSalesQuery } from '../../../shared/hotSales.ts';
import { pick, sanitizeAgency } from '../../common/sanitizing.ts';

/** A question as it is answered: nothing is missing in it. */
export type HotSalesSelection = Required<HotSalesQuery>;

/** What a page sends is taken as far as it makes sense. */
export function readQuery(query: HotSalesQuery): HotSalesSelection {
  return {
    view: query.view === 'hot' ? 'hot' : 'first',
    agency: sanitizeAgency(query.agency),
    media: pick<HotSalesMedia>(FILE_MEDIA, query.media, 'all'),
    period: pick(HOT_SALES_PERIODS, query.period, '12m'),
    metric: query.metric === 'downloads' ? 'downloads' : 'earnings',
    limit: Number(query.limit) === 20 ? 20 : 10,
  };
}
