/*
 * Turns the territory or country code of a sale into a two-letter country. A territory is looked
 * up first among US states, then among country names; the code counts only if there is no
 * territory and the agency isn't Getty. What can't be matched becomes null rather than a guess.
 */
import type { SaleTerms } from '../../database/salesData/index.ts';

/** Some statements name the state in which the buyer is. */
const US_STATES: ReadonlySet<string> = new Set([
  'alabama', 'alaska', 'arizona', 'arkansas', 'california', 'colorado', 'connecticut', 'delaware', 'florida', 'georgia',
  'hawaii', 'idaho', 'illinois', 'indiana', 'iowa', 'kansas', 'kentucky', 'louisiana', 'maine', 'maryland',
  'massachusetts', 'michigan', 'minnesota', 'mississippi', 'missouri', 'montana', 'nebraska', 'nevada', 'new hampshire',
  'new jersey', 'new mexico', 'new york', 'north carolina', 'north dakota', 'ohio', 'oklahoma', 'oregon', 'pennsylvania',
  'rhode island', 'south carolina', 'south dakota', 'tennessee', 'texas', 'utah', 'vermont', 'virginia', 'washington',
  'west virginia', 'wisconsin', 'wyoming', 'district of columbia',
]);

/**
 * The keys must be in lower case, as the territory is put into lower case before the lookup. A
 * country that is not listed here gives null.
 */
const COUNTRY_NAMES: ReadonlyMap<string, string> = new Map([
  ['australia', 'AU'], ['austria', 'AT'], ['belgium', 'BE'], ['brazil', 'BR'], ['canada', 'CA'], ['china', 'CN'],
  ['denmark', 'DK'], ['finland', 'FI'], ['france', 'FR'], ['germany', 'DE'], ['india', 'IN'], ['indonesia', 'ID'],
  ['ireland', 'IE'], ['italy', 'IT'], ['japan', 'JP'], ['mexico', 'MX'], ['netherlands', 'NL'], ['new zealand', 'NZ'],
  ['norway', 'NO'], ['poland', 'PL'], ['portugal', 'PT'], ['singapore', 'SG'], ['south africa', 'ZA'],
  ['south korea', 'KR'], ['spain', 'ES'], ['sweden', 'SE'], ['switzerland', 'CH'], ['united kingdom', 'GB'],
  ['united kingdom (great britain)', 'GB'], ['great britain', 'GB'], ['united states', 'US'],
  ['united states of america', 'US'],
]);

/** The buyer's country as two letters, or null where the agency doesn't tell it. */
export function countryCode(agency: string, terms: SaleTerms): string | null {
  const territory = (terms.sales_territory ?? '').trim().toLowerCase();
  // States come first, so 'georgia' is read as the US state and not as the country.
  if (US_STATES.has(territory)) return 'US';
  // Getty's own code can be the contributor's country when the sale was made elsewhere.
  if (territory !== '' || agency === 'getty') return COUNTRY_NAMES.get(territory) ?? null;
  // Only the form is checked: ' de' becomes 'DE', while 'DEU' has three letters and gives null.
  const code = (terms.country_code ?? '').trim().toUpperCase();
  return /^[A-Z]{2}$/.test(code) ? code : null;
}
