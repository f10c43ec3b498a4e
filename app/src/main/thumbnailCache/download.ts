import { warn } from '../../platform/logger.ts';
import { detectImageMime } from './imageType.ts';

export const MAX_THUMBNAIL_BYTES = 15 * 1024 * 1024;
const DOWNLOAD_TIMEOUT_MS = 20_000;
/** Has servers choose a type that the cache keeps: any other would be downloaded again whenever the picture is shown. */
const ACCEPTED_TYPES = 'image/webp,image/png,image/jpeg,image/*;q=0.8';

/** Reads a picture from an agency's public host; null for whatever is not a picture of a sensible size. */
export async function downloadThumbnail(
  remoteUrl: string, { timeoutMs = DOWNLOAD_TIMEOUT_MS } = {},
): Promise<Buffer | null> {
  if (!isWebAddress(remoteUrl)) return null;
  try {
    // The time limit holds for the body too.
    const response = await fetch(remoteUrl, {
      headers: { accept: ACCEPTED_TYPES },
      signal: AbortSignal.timeout(timeoutMs),
    });
    const bytes = await readBody(response);
    return bytes && detectImageMime(bytes) ? bytes : null;
  } catch (error) {
    warn('[thumbnail-cache] Download failed:', (error as Error).message);
    return null;
  }
}

function isWebAddress(address: string): boolean {
  return URL.canParse(address) && /^https?:$/.test(new URL(address).protocol);
}

async function readBody(response: Response): Promise<Buffer | null> {
  if (!response.body) return null;
  if (!response.ok || Number(response.headers.get('content-length')) > MAX_THUMBNAIL_BYTES) {
    await response.body.cancel();
    return null;
  }
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of response.body) {
    length += chunk.length;
    // Leaving the loop ends the connection.
    if (length > MAX_THUMBNAIL_BYTES) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
