import { takeLastSegment } from '../../../common/fileNames.ts';

const AGENCY_TOKEN = /^(?=[A-Za-z]*\d)[A-Za-z\d]*Z_/;
const DEPOSITPHOTOS_PREFIX = /^depositphotos_\d+_(?=[^.])/i;

/** The contributor's own file name, without the one token that an agency puts in front ("17Z_beach.jpg"). */
export function stripAgencyToken(name: unknown): string | null | undefined {
  return name === null || name === undefined ? name : String(name).replace(AGENCY_TOKEN, '');
}

/**
 * The rule for "the same file": items whose names become the same text are one, as "shoots/7Z_Lake.JPG" at one agency and
 * "lake.jpg" at another. Empty when there is no name.
 */
export function normalizedFilename(filename: string | null | undefined): string {
  return takeLastSegment(filename).replace(AGENCY_TOKEN, '').normalize('NFKC').toLocaleLowerCase('en-US');
}

/**
 * For the column `file_key`: the normalised name, or null where it is only the stored name in lower case, as SQLite's
 * `LOWER` writes it. So statements find a file by `LOWER(original_filename)` or by its `file_key`.
 */
export function getFileKey(filename: string | null): string | null {
  const key = normalizedFilename(filename);
  return key === '' || key === filename!.replace(/[A-Z]+/g, letters => letters.toLowerCase()) ? null : key;
}

/** Depositphotos puts its own name and the item's number in front ("Depositphotos_123456_beach.jpg"). */
export function stripDepositphotosPrefix<Name>(name: Name): Name | string {
  return typeof name === 'string' ? name.replace(DEPOSITPHOTOS_PREFIX, '') : name;
}
