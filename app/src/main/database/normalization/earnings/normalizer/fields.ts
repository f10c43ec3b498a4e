import { nullIfEmpty, readFirst, toWord, type KeysByAgency, type RawRecord } from './generalHelpers.ts';

/** What Adobe Stock calls transaction type is the kind of licence sale, which the others call their product. */
const PRODUCT_KEYS: KeysByAgency = {
  adobe: ['transactionType'],
  depositphotos: ['method'],
  dreamstime: ['licenseType'],
  getty: ['productType'],
  pond5: ['receipt_type'],
  shutterstock: ['productType'],
};
const LICENSE_KEYS: KeysByAgency = {
  adobe: ['license'],
  dreamstime: ['size'],
  getty: ['license'],
  shutterstock: ['license'],
};

export function getTransactionType(agencyId: string, raw: RawRecord): unknown {
  switch (agencyId) {
    case 'depositphotos':
    case 'dreamstime':
      return raw.sourceAssetId ? 'sale' : 'other';
    case 'getty':
    case 'shutterstock':
      return nullIfEmpty(raw.transactionType);
    case 'pond5':
      if (toWord(raw.receipt_type).startsWith('payday')) return 'payout';
      return raw.sourceAssetId || raw.item_id || raw.file_name ? 'sale' : null;
    default:
      return null;
  }
}

export function getProductType(agencyId: string, raw: RawRecord): unknown {
  return nullIfEmpty(readFirst(raw, PRODUCT_KEYS[agencyId]));
}

export function getLicenseType(agencyId: string, raw: RawRecord): unknown {
  return nullIfEmpty(readFirst(raw, LICENSE_KEYS[agencyId]));
}

export function getCountryCode(agencyId: string, raw: RawRecord): string | null {
  return agencyId === 'getty' ? getGettyCountryCode(raw) : null;
}

export function getSalesTerritory(agencyId: string, raw: RawRecord): unknown {
  return agencyId === 'getty' ? nullIfEmpty(readFirst(raw, ['salesTerritory', 'sourceRow.Sales Territory'])) : null;
}

export function getRightsUsage(agencyId: string, raw: RawRecord): unknown {
  return agencyId === 'getty' ? nullIfEmpty(readFirst(raw, ['sourceRow.Rights Usage'])) : null;
}

/** "US SALES" names a country, "NON-US SALES" does not. */
export function getGettyCountryCode(raw: RawRecord): string | null {
  const region = toWord(readFirst(raw, ['sourceRow.Sale Region']));
  return /^([a-z]{2})\s+sales$/.exec(region)?.[1]?.toUpperCase() ?? null;
}
