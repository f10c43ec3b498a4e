export { getAccountSummary } from './accountSummary.ts';
export { getEarnings } from './earnings.ts';
export { getAssetDetails, openItemLists } from './portfolio.ts';
export { getPortfolio } from './portfolioCounts.ts';
export { recordOnlineSubmissions as recordSubmissions, syncSubmissions } from './submissions.ts';
