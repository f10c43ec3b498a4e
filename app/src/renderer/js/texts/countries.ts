import { getPageLocale } from './formats.ts';

/** The codes of all countries by their English names. */
let codes: Map<string, string> | undefined;
/** Kept, as making this object takes a thousand times as long as asking it for a name. */
let names = { locale: '', regions: new Intl.DisplayNames('en', { type: 'region' }) };

/** The name of a country in the page's language; what is no code of one stays as it is. */
export function getCountryName(code: string): string {
  const locale = getPageLocale();
  if (names.locale !== locale) names = { locale, regions: new Intl.DisplayNames(locale, { type: 'region' }) };
  return /^[a-z]{2}$/i.test(code) ? names.regions.of(code.toUpperCase())! : code;
}

/** The code of a country that an agency names in English; "Worldwide" is none. */
export function findCountryCode(name: string): string | undefined {
  codes ??= listCodes();
  return codes.get(name.trim().toLowerCase());
}

function listCodes(): Map<string, string> {
  const letters = Array.from({ length: 26 }, (_, index) => String.fromCharCode(65 + index));
  // Codes that are out of use, as DD, stand for newer ones and have their names.
  const used = letters.flatMap(first => letters.map(second => first + second))
    .filter(code => new Intl.Locale(`und-${code}`).region === code);
  const found = new Map<string, string>();
  for (const style of ['long', 'short'] as const) {
    const regions = new Intl.DisplayNames('en', { type: 'region', style, fallback: 'none' });
    for (const code of used) {
      const name = regions.of(code);
      if (name) found.set(name.toLowerCase(), code);
    }
  }
  // Agencies' own names. Of a sale in Georgia they tell the state, as of those in other states.
  for (const name of ['united states of america', 'georgia']) found.set(name, 'US');
  for (const name of ['united kingdom (great britain)', 'great britain']) found.set(name, 'GB');
  return found;
}
