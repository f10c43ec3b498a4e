/*
 * Finds what identifies an item in an agency's raw record: its id, file name, title and keywords.
 * Names and titles come from tables of keys by agency, which `readFirst` gets in the listed order,
 * so moving a key can change which value wins. Id and keywords are read alike for all agencies.
 */
import { normalizeOriginalFilename, stripDepositphotosPrefix } from '../originalFilename.ts';
import { arrayToJsonText, readFirst, toTextValue, type KeysByAgency, type RawRecord } from './generalHelpers.ts';

// Shutterstock also names its own copy of an item; that name identifies nothing elsewhere.
const FILENAME_KEYS: KeysByAgency = {
  getty: ['originalFilename', 'originalName', 'earningsAlternateAssetNumber', 'objectName', 'assetDetail.objectName'],
  adobe: ['originalName', 'original_name'],
  depositphotos: ['filename_orig'],
  pond5: ['originalName', 'file_name'],
  shutterstock: ['originalFilename', 'normalizedProps.displayName'],
  dreamstime: ['filename_orig'],
};

const TITLE_KEYS: KeysByAgency = {
  getty: ['title', 'seoTitle', 'altText'],
  adobe: ['title'],
  depositphotos: ['title', 'description'],
  pond5: ['title'],
  shutterstock: ['description', 'normalizedProps.preview.alt'],
  dreamstime: ['title', 'description'],
};

export function getAssetId(row: { source_id?: unknown }, raw: RawRecord): string | null {
  // Only a null or undefined `source_id` gives way to the raw record.
  const id = row.source_id ?? readFirst(raw, ['sourceId', 'assetId', 'id']);
  return id === null ? null : String(id);
}

export function getOriginalFilename(agencyId: string, raw: RawRecord): string | null {
  const name = readFirst(raw, FILENAME_KEYS[agencyId]);
  // "Depositphotos_123456_beach.jpg" becomes "beach.jpg" here. A name with nothing but an ending
  // after the number stays whole, and a value that is no text passes unchanged.
  const ownName = agencyId === 'depositphotos' ? stripDepositphotosPrefix(name) : name;
  return normalizeOriginalFilename(toTextValue(ownName)) ?? null;
}

export function getTitle(agencyId: string, raw: RawRecord): string | null {
  return toTextValue(readFirst(raw, TITLE_KEYS[agencyId]));
}

export function getKeywords(raw: RawRecord): string | null {
  return Array.isArray(raw.keywords) ? arrayToJsonText(raw.keywords) : null;
}
