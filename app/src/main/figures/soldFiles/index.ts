/*
 * Turns a raw query into one page of sales or best-selling files, and looks up the details of a
 * single file. A page goes through a fixed path: the query becomes a complete selection, the
 * selection picks sales, and these are summed and made into cards. Finished pages are kept in an
 * answer cache that callers clear through `invalidate`; details are put together anew on each
 * call.
 */
import type { Database } from 'better-sqlite3';
import type { SoldFileDetails, SoldFileDetailsQuery, SoldFilesPage, SoldFilesQuery } from '../../../shared/soldFiles.ts';
import { createAnswerCache } from '../../database/answerCache.ts';
import { getSalesData } from '../../database/salesData/index.ts';
import { createFileCards, createSaleCards } from './cards.ts';
import { readDetails } from './details.ts';
import { getSoldFiles } from './files.ts';
import { readQuery } from './query.ts';
import { selectSales, summarize } from './selection.ts';

export { highestMilestone, milestone } from './milestones.ts';
export { normalizedFilename as filenameKey } from '../../database/normalization/assets/originalFilename.ts';

/** Answers which sales and files sold, and what is known of one file. */
export function createSalesAssetsRepository(db: Database, now = Date.now) {
  const answers = createAnswerCache(db, { now });

  function getSalesAssets(query: SoldFilesQuery = {}): SoldFilesPage {
    const today = new Date(now());
    const selection = readQuery(query, today);
    // The key is the selection and not the raw query, so questions that mean the same share an
    // answer: `{}` and `{ page: 0 }` both become page 1 of the latest sales.
    return answers.get(JSON.stringify(selection), () => {
      const data = getSalesData(db);
      const files = getSoldFiles(db, data);
      const selected = selectSales(db, data, files, selection);
      const createCards = selection.tab === 'best' ? createFileCards : createSaleCards;
      return {
        page: selection.page,
        pageSize: selection.pageSize,
        summary: summarize(data, selected),
        ...createCards({ db, data, files, now: today }, selected, selection),
      };
    });
  }

  function getAssetDetails(query: SoldFileDetailsQuery = {}): SoldFileDetails | null {
    const data = getSalesData(db);
    return readDetails(db, data, getSoldFiles(db, data), query);
  }

  return { getSalesAssets, getAssetDetails, invalidate: answers.invalidate };
}
