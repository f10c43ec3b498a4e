export { getAccountSummary } from './accountSummary.ts';
export { getEarnings } from './earnings.ts';
export { getAssetDetails, openItemLists } from './portfolio.ts';
export { getPortfolio } from './portfolioCounts.ts';
export { savePond5Pages } from './savePages.ts';
export {
  recordOnlineSubmissions as recordSubmissions, syncPond5Submissions as syncSubmissions,
} from './submissions.ts';
