export { EARNINGS_NORMALIZATION_VERSION, migrateEarningsNormalization } from './earningsNormalizationMigration.ts';
export { normalizePendingEarnings } from './earningsNormalizationService.ts';
export { normalizeEarningsTransaction } from './earningsNormalizer.ts';
export { fetchFrankfurterRateToUsd, type FxProvider } from './frankfurterFxProvider.ts';
export { addUsdConversion, resolveFxRateToUsd } from './fxRateService.ts';
