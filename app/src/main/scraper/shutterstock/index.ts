export { getAccountSummary } from './accountSummary.ts';
export { getEarnings } from './earnings.ts';
export { getAssetDetails, openItemLists } from './portfolio.ts';
export { getPortfolio } from './portfolioCounts.ts';
export { saveShutterstockPages } from './savePages.ts';
export {
  recordCatalogSubmissions as recordSubmissions, syncShutterstockSubmissions as syncSubmissions,
} from './submissions.ts';
