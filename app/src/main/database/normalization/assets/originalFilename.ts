const AGENCY_TOKEN = /^(?=[A-Za-z]*\d)[A-Za-z\d]*Z_/;
const DEPOSITPHOTOS_PREFIX = /^depositphotos_\d+_(?=[^.])/i;

/** The contributor's own file name, without the one token that an agency puts in front ("17Z_beach.jpg"). */
export function normalizeOriginalFilename(name: unknown): string | null | undefined {
  return name === null || name === undefined ? name : String(name).replace(AGENCY_TOKEN, '');
}

/** Depositphotos puts its own name and the item's number in front ("Depositphotos_123456_beach.jpg"). */
export function stripDepositphotosPrefix<Name>(name: Name): Name | string {
  return typeof name === 'string' ? name.replace(DEPOSITPHOTOS_PREFIX, '') : name;
}
