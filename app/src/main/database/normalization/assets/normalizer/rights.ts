/*
 * Reads the legal side of an item: its releases, people in it, exclusivity and editorial use. Each
 * answer has three values, and null must not be merged with false. Adobe's and Pond5's releases
 * are turned into lower-case text and searched for the two kinds; the other answers come from
 * single fields, through `toNullableBoolean` or a count.
 */
import { hasOwn, readFirst, toNullableBoolean, toNumber, type KeysByAgency, type RawRecord } from './generalHelpers.ts';

/** True, false where the agency says so, null where it does not tell. */
export type Flag = boolean | null;

export interface ReleaseFlags {
  has_model_release: Flag;
  has_property_release: Flag;
}

const NOT_TOLD: ReleaseFlags = { has_model_release: null, has_property_release: null };
/**
 * For an agency that states an empty set of releases, unlike `NOT_TOLD`. Both objects are shared
 * between calls, so results must not be written to.
 */
const NO_RELEASES: ReleaseFlags = { has_model_release: false, has_property_release: false };

const EXCLUSIVE_KEYS: KeysByAgency = {
  getty: ['isExclusiveContent'],
  pond5: ['isExclusive'],
  shutterstock: ['isExclusivelyLicensed'],
};

const EDITORIAL_KEYS: KeysByAgency = {
  getty: ['editorialOnly'],
  depositphotos: ['isEditorial'],
  shutterstock: ['isEditorial'],
  dreamstime: ['isEditorial'],
};

export function getReleaseFlags(agencyId: string, raw: RawRecord): ReleaseFlags {
  switch (agencyId) {
    case 'adobe':
      return getAdobeReleaseFlags(raw);
    case 'pond5':
      return getPond5ReleaseFlags(raw);
    case 'shutterstock':
      return {
        has_model_release: toNullableBoolean(raw.hasModelRelease),
        has_property_release: toNullableBoolean(raw.hasPropertyRelease),
      };
    default:
      return NOT_TOLD;
  }
}

export function getAdobeReleaseFlags(raw: RawRecord): ReleaseFlags {
  if (!Array.isArray(raw.releases)) return NOT_TOLD;
  // An empty list is an answer, a missing one is not. A list with only "Model Release" gives true
  // for model and false for property.
  return raw.releases.length === 0 ? NO_RELEASES : findReleaseKinds(raw.releases.map(releaseToSearchText));
}

export function getPond5ReleaseFlags(raw: RawRecord): ReleaseFlags {
  // Null or a missing key tells nothing, while a blank text further down means that there are no
  // releases.
  if (!hasOwn(raw, 'release') || raw.release === null || raw.release === undefined) return NOT_TOLD;
  const text = releaseToSearchText(raw.release);
  return text === '' ? NO_RELEASES : findReleaseKinds([text]);
}

export function releaseToSearchText(release: unknown): string {
  if (release === null || release === undefined) return '';
  // Lower case is needed because the patterns in `findReleaseKinds` respect case. A record is
  // searched as JSON, its keys included.
  return (typeof release === 'string' ? release.trim() : toJsonOrPlainText(release)).toLowerCase();
}

export function getHasPeople(agencyId: string, raw: RawRecord): Flag {
  if (agencyId === 'shutterstock') return toNullableBoolean(raw.hasPeople);
  if (agencyId !== 'getty') return null;
  // Getty's empty text stands for "nobody" as well as for "not counted".
  const people = toNumber(raw.people);
  // "3" gives true and "0" false; an empty text is no number and gives null.
  return people === null ? null : people > 0;
}

export function getIsExclusive(agencyId: string, raw: RawRecord): Flag {
  return toNullableBoolean(readFirst(raw, EXCLUSIVE_KEYS[agencyId]));
}

export function getIsEditorial(agencyId: string, raw: RawRecord): Flag {
  return toNullableBoolean(readFirst(raw, EDITORIAL_KEYS[agencyId]));
}

/** Releases of an unknown kind tell nothing about either kind. */
function findReleaseKinds(texts: string[]): ReleaseFlags {
  // Only the whole word counts: `{"type":"model"}` matches, "model_release" does not, as an
  // underscore belongs to the word.
  const hasModel = texts.some(text => /\bmodel\b/.test(text));
  const hasProperty = texts.some(text => /\bproperty\b/.test(text));
  return hasModel || hasProperty ? { has_model_release: hasModel, has_property_release: hasProperty } : NOT_TOLD;
}

function toJsonOrPlainText(value: unknown): string {
  try {
    // `JSON.stringify` gives undefined for a function or symbol and throws on a circular record or
    // a bigint; both cases fall back to plain text.
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}
