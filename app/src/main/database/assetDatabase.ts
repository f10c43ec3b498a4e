export { applySchema, getDatabase } from './assetDb/connection.ts';
export {
  getAssetSyncState,
  markAssetsGone,
  markAssetSyncComplete,
  markInitialImportComplete,
  saveAssets,
} from './assetDb/assetsStore.ts';
export {
  getEarningsSyncState,
  markEarningsSyncComplete,
  markInitialEarningsImportComplete,
  saveBalanceSnapshot,
  saveEarnings,
} from './assetDb/earningsStore.ts';
export { saveAccountSummarySnapshot, savePortfolioSnapshot } from './assetDb/snapshots.ts';
export {
  getRawAssets,
  getRawEarningsTransactions,
  logAsset,
  logFirstAsset,
  logFirstEarning,
} from './assetDb/rawAccess.ts';
