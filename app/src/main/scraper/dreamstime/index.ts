export { getAccountSummary } from './accountSummary.ts';
export { getEarnings } from './earnings.ts';
export { getAssetDetails, getPortfolio, openItemLists } from './portfolio.ts';
export { recordOnlineSubmissions as recordSubmissions, syncSubmissions } from './submissions.ts';
