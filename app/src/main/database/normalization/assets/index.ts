export { ASSET_NORMALIZATION_VERSION, migrateAssetNormalization } from './assetNormalizationMigration.ts';
export { normalizePendingAssets, normalizePendingAssetsInSlices } from './assetNormalizationService.ts';
export { normalizeAsset } from './assetNormalizer.ts';
