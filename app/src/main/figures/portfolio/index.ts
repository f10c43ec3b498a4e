/*
 * Answers questions about the portfolio by joining stored data with the calculations of the
 * neighbouring modules. Each question starts from the portfolio data and the files found in it,
 * which `getData` fetches together so that item numbers fit both. The overview and the
 * distributions are kept in an answer cache, while search, details and exports are worked out on
 * each call. Exports come as objects or as CSV bytes, and both forms read the same files. Input is
 * untyped and is checked before anything is read for it.
 */
import type { Database } from 'better-sqlite3';
import { AGENCY_NAMES, AGENCY_ORDER, type AgencyId } from '../../../shared/agencies.ts';
import type {
  AgencyPortfolioExport, PortfolioAssetDetails, PortfolioDistributions, PortfolioExportAsset, PortfolioOverview,
  PortfolioSearchPage, PortfolioSearchQuery, UniquePortfolioExport,
} from '../../../shared/portfolio.ts';
import { sanitizeAgency } from '../../common/sanitizing.ts';
import { createAnswerCache } from '../../database/answerCache.ts';
import { getPortfolioData, getSalesData } from '../../database/salesData/index.ts';
import { summarizeAccounts } from './accounts.ts';
import { createAgencyCsv, createUniqueCsv } from './csvFiles.ts';
import { readDetails } from './details.ts';
import { buildDistributionCards } from './distributions.ts';
import { readPortfolioFiles } from './exportData.ts';
import { mergeFiles } from './mergedFiles.ts';
import { buildOverlap } from './overlap.ts';
import { getPortfolioFiles } from './portfolioFiles.ts';
import { searchAssets as search } from './search.ts';

/** Answers what the contributor has at which agency, and which files are missing where. */
export function createPortfolioRepository(db: Database, now = Date.now) {
  // Fails at once when there is no database, and not later inside the first query.
  if (typeof db?.prepare !== 'function') throw new Error('Portfolio repository requires an open database.');
  const answers = createAnswerCache(db, { now });

  function getData() {
    const data = getPortfolioData(db);
    return { data, portfolio: getPortfolioFiles(data) };
  }

  function getOverview(): PortfolioOverview {
    return answers.get('overview', () => {
      const { data, portfolio } = getData();
      const agencies = summarizeAccounts(db, getSalesData(db), data, portfolio);
      // The accounts have to be summarized first, because the overlap compares their totals with
      // the stored items. A total of null means that the number is not known.
      const reported = Object.fromEntries(agencies.map(({ id, counts }) => [id, counts.total]));
      return { agencies, overlap: buildOverlap(portfolio, reported) };
    });
  }

  function getDistributions(agencyId?: unknown): PortfolioDistributions {
    const agency = sanitizeAgency(agencyId);
    // The key holds the checked agency, so unknown names share the answer for `all` and do not add
    // entries of their own.
    return answers.get(`distributions:${agency}`, () => {
      const { data, portfolio } = getData();
      const files = mergeFiles(db, data, portfolio, agency);
      return { agency, assetCount: files.count, cards: buildDistributionCards(files) };
    });
  }

  function searchAssets(query: PortfolioSearchQuery = {}): PortfolioSearchPage {
    return search(db, getData, query);
  }

  function getAssetDetails({ key }: { key?: unknown } = {}): PortfolioAssetDetails | null {
    // Null and undefined become an empty text and are answered with null before any data is read.
    const wanted = String(key ?? '').trim();
    if (wanted === '') return null;
    const { data, portfolio } = getData();
    return readDetails(db, data, portfolio, wanted);
  }

  function getAgencyPortfolio(agencyId: unknown): AgencyPortfolioExport {
    const id = requireAgency(agencyId);
    return { agencyId: id, agencyName: AGENCY_NAMES[id], assets: [...readAgencyAssets(id)] };
  }

  function getAllUniquePortfolio(agencyIds: unknown): UniquePortfolioExport {
    const agencies = requireAgencies(agencyIds);
    return { ...agencies, assets: [...readFiles(agencies.agencyIds)] };
  }

  /** The same portfolios as CSV files, here and below. */
  function createAgencyFile(agencyId: unknown): Uint8Array {
    // The agency is checked before the generator exists, so a wrong one throws here. Inside the
    // generator the check would wait until the first asset is asked for.
    return new TextEncoder().encode(createAgencyCsv(readAgencyAssets(requireAgency(agencyId))));
  }

  function createUniqueFile(agencyIds: unknown): Uint8Array {
    // From here on only the checked list is used: without duplicates or unknown names, and in the
    // order of `AGENCY_ORDER`.
    const { agencyIds: known } = requireAgencies(agencyIds);
    return new TextEncoder().encode(createUniqueCsv(known, readFiles(known)));
  }

  function* readAgencyAssets(id: AgencyId): Generator<PortfolioExportAsset> {
    // Only one agency was asked for, so each file has a record under that id.
    for (const { agencies } of readFiles([id])) yield agencies[id]!;
  }

  function readFiles(agencyIds: AgencyId[]) {
    const { data, portfolio } = getData();
    return readPortfolioFiles(db, data, portfolio, agencyIds);
  }

  return {
    getOverview, getDistributions, searchAssets, getAssetDetails, getAgencyPortfolio, getAllUniquePortfolio,
    createAgencyFile, createUniqueFile, invalidate: answers.invalidate,
  };
}

function requireAgency(agencyId: unknown): AgencyId {
  const id = sanitizeAgency(agencyId);
  // `sanitizeAgency` turns an unknown name into `all`. An export of one agency can use neither, so
  // both end in the same error.
  if (id === 'all') throw new Error('Unsupported portfolio agency.');
  return id;
}

function requireAgencies(agencyIds: unknown): Omit<UniquePortfolioExport, 'assets'> {
  // Filtering the fixed list, not the input, gives the order and drops duplicates: depositphotos,
  // adobe, adobe, nobody becomes adobe, depositphotos. Anything but an array leaves the list empty
  // and throws below.
  const known = AGENCY_ORDER.filter(id => Array.isArray(agencyIds) && agencyIds.includes(id));
  if (known.length === 0) throw new Error('At least one logged-in agency is required for the portfolio export.');
  return { agencyIds: known, agencyNames: Object.fromEntries(known.map(id => [id, AGENCY_NAMES[id]])) };
}
