export { getAccountSummary } from './accountSummary.ts';
export { getEarnings } from './earnings.ts';
export { getAssetDetails } from './portfolio.ts';
export { getPortfolio } from './portfolioCounts.ts';
export { reconcileMissingSoldAssets } from './reconcileMissingSoldAssets.ts';
export { saveGettyPages } from './savePages.ts';
export { getStatement } from './statementRecords.ts';
