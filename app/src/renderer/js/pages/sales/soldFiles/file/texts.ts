import type { SoldFileDetails, SoldFileTransaction } from '../../../../../../shared/soldFiles.ts';
import { createElement, createSwatch } from '../../../../elements.ts';
import { t } from '../../../../shell/translations.ts';
import { getAgencyName } from '../../../../texts/agencyNames.ts';
import { findCountryCode, getCountryName } from '../../../../texts/countries.ts';
import { writeSaleTerm } from '../../../../texts/saleTerms.ts';

type NamedFile = Pick<SoldFileDetails, 'originalFilename' | 'title' | 'mediaType'>;

/** The product or licence of a sale, also where its agency doesn't tell it. */
export function writeTerm(term: string): string {
  return term === 'Unknown' ? t('salesDetail.unknown') : writeSaleTerm(term);
}

/**
 * Where the buyer is, as it is stored: the country's code, else the territory. The code can be that of the account: then a
 * territory that names another country is right.
 */
export function getCountry({ countryCode, salesTerritory }: SoldFileTransaction): string {
  const [code, territory] = [countryCode?.trim(), salesTerritory?.trim()];
  const named = findCountryCode(territory ?? '');
  return (named && named !== code ? territory : code || territory) || 'Unknown';
}

export function writeCountry(country: string): string {
  return country === 'Unknown' ? t('salesDetail.unknown') : getCountryName(findCountryCode(country) ?? country);
}

export function createAgencyName(id: string): HTMLElement {
  return createElement('span', {}, createSwatch(`agency-${id}`), getAgencyName(id));
}

/** A payment of the account is no file, and the program's own key for it means nothing to anybody. */
export function getFileName(file: NamedFile): string {
  return isPayment(file) ? file.title : file.originalFilename;
}

export function isPayment({ mediaType }: Pick<SoldFileDetails, 'mediaType'>): boolean {
  return mediaType.startsWith('synthetic-');
}
