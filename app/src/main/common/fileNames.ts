import { createHash } from 'node:crypto';
import { posix } from 'node:path';

/** What a file cannot be named on one of the three systems. */
const FORBIDDEN_CHARACTERS = /[\u0000-\u001f\u007f<>:"/\\|?*]/g;
const MOST_BYTES = 255;

/** The name under which the picture of a file is kept and asked for; empty when the file has no name. */
export function toThumbnailKey(value: unknown): string {
  return takeLastSegment(value).normalize('NFKC').toLocaleLowerCase('en-US');
}

/** The name of the file that holds the picture; empty when there is none. */
export function safeCacheFilename(value: unknown): string {
  const name = takeLastSegment(value).normalize('NFC').replace(FORBIDDEN_CHARACTERS, '_').replace(/^\.+$/, '_');
  if (Buffer.byteLength(name) <= MOST_BYTES) return name;
  return `${name.slice(0, 40)}-${createHash('sha256').update(name).digest('hex')}`;
}

/** A name without the folder that it may come with. */
export function takeLastSegment(value: unknown): string {
  return posix.basename(String(value ?? '').trim().replaceAll('\\', '/'));
}
