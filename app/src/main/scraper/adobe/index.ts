export { getAccountSummary } from './accountSummary.ts';
export { getEarnings } from './earnings.ts';
export { getAssetDetails, openItemLists } from './portfolio.ts';
export { getPortfolio } from './portfolioCounts.ts';
export { recordOnlineSubmissions as recordSubmissions, syncAdobeSubmissions as syncSubmissions } from './submissions.ts';
