export { migrateAssetNormalization } from './assetNormalizationMigration.ts';
export { ASSET_NORMALIZATION_VERSION } from './assetNormalizer.ts';
export { normalizePendingAssets } from './assetNormalizationService.ts';
export { normalizeAsset } from './assetNormalizer.ts';
