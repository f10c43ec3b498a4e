import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Database } from 'better-sqlite3';

import { replaceLargeFile } from '../../platform/files.ts';
import { handleScheme } from '../../platform/index.ts';
import { warn } from '../../platform/logger.ts';
import type { SchemeResponse } from '../../platform/types.ts';
import { getUserDataFolder } from '../../platform/userData.ts';
import { safeCacheFilename, toThumbnailKey } from '../common/fileNames.ts';
import { normalizedFilename } from '../database/normalization/assets/originalFilename.ts';
import { downloadThumbnail } from './download.ts';
import { detectImageMime } from './imageType.ts';
import { createTurns } from './turns.ts';

/** The security policy in `index.html` names it, too: from other schemes the pages load no pictures. */
const THUMBNAIL_SCHEME = 'pallorin-thumbnail';
const DOWNLOADS_AT_ONCE = 4;
const LONGEST_WAIT_MS = 1000;

// The unary plus keeps SQLite from reading the whole table in the order of the agencies.
const FIND_REPEATED_NAME = `
  SELECT 1 FROM assets
  WHERE LOWER(original_filename) = @name OR file_key = @name
  GROUP BY +agency_id
  HAVING COUNT(DISTINCT COALESCE(asset_id, source_id)) > 1
  LIMIT 1`;

const FIND_ITEM = 'SELECT 1 FROM assets WHERE LOWER(original_filename) = @name OR file_key = @name LIMIT 1';

interface Picture {
  bytes: Buffer;
  type: string;
}

/** Keeps one picture for each original file name, so that every agency's record of the file shares it. */
export function createThumbnailCache(db: Database, cacheDirectory = join(getUserDataFolder(), 'thumbnails')) {
  const findItem = db.prepare<[{ name: string }]>(FIND_ITEM);
  const findRepeatedName = db.prepare<[{ name: string }]>(FIND_REPEATED_NAME);
  const inFlight = new Map<string, Promise<string | null>>();
  const takeTurn = createTurns(DOWNLOADS_AT_ONCE);
  /** Servers that an answer has waited for in vain. A server that sends a picture is taken off the list. */
  const silentHosts = new Set<string | null>();

  /** Has to run before the first window opens. */
  function installThumbnailProtocol(): void {
    handleScheme(THUMBNAIL_SCHEME, answerThumbnailRequest);
  }

  /** The local address of the item's picture, which is downloaded when it is missing; null when there is none. */
  async function resolveThumbnail(
    originalFilename: string | null | undefined, remoteUrl: string | null | undefined,
  ): Promise<string | null> {
    const key = getKey(originalFilename);
    if (!key) return null;
    if (await readCachedThumbnail(key)) return toAddress(key);
    if (!remoteUrl) return null;

    let download = inFlight.get(key);
    if (!download) {
      download = takeTurn(() => fillCache(key, remoteUrl)).finally(() => inFlight.delete(key));
      inFlight.set(key, download);
    }
    return download;
  }

  /** As `resolveThumbnail`, without a download. */
  async function findCachedThumbnail(originalFilename: string | null | undefined): Promise<string | null> {
    const key = getKey(originalFilename);
    return key && (await readCachedThumbnail(key)) ? toAddress(key) : null;
  }

  /**
   * What an answer with few pictures shows for one: the cached picture, which may still arrive within a second, else the
   * agency's own. Figures never wait longer for a picture, nor again for a silent server, and its download goes on.
   */
  async function waitForThumbnail(
    originalFilename: string | null | undefined, remoteUrl: string | null,
  ): Promise<string | null> {
    const host = getHost(remoteUrl);
    if (silentHosts.has(host)) return takeCachedThumbnail(originalFilename, remoteUrl);
    const lateness = sleep(LONGEST_WAIT_MS, undefined, { ref: false });
    const address = await Promise.race([resolveThumbnail(originalFilename, remoteUrl), lateness]);
    if (address === undefined) silentHosts.add(host);
    return address ?? remoteUrl;
  }

  /** What a long list shows: the picture when it is cached, else the agency's own, while the cache fills for next time. */
  async function takeCachedThumbnail(
    originalFilename: string | null | undefined, remoteUrl: string | null,
  ): Promise<string | null> {
    const cached = await findCachedThumbnail(originalFilename);
    if (!cached) void resolveThumbnail(originalFilename, remoteUrl);
    return cached ?? remoteUrl;
  }

  /** Removes the pictures of files that no agency has any more: another file can come under the same name. */
  async function forgetThumbnails(filenames: readonly string[]): Promise<void> {
    for (const filename of filenames) {
      if (findItem.get({ name: normalizedFilename(filename) })) continue;
      await rm(join(cacheDirectory, safeCacheFilename(toThumbnailKey(filename))), { force: true })
        .catch((error: Error) => warn('[thumbnail-cache] Could not remove thumbnail:', error.message));
    }
  }

  /** A name that one agency has for two items ("1.jpg") would show one's picture for the other: it has no key. */
  function getKey(originalFilename: string | null | undefined): string | null {
    if (!originalFilename || findRepeatedName.get({ name: normalizedFilename(originalFilename) })) return null;
    return toThumbnailKey(originalFilename);
  }

  async function answerThumbnailRequest(url: string): Promise<SchemeResponse> {
    const key = readKey(url);
    if (key === null) return { status: 400, headers: {}, body: Buffer.from('Bad request') };
    const picture = await readCachedThumbnail(key);
    if (!picture) return { status: 404, headers: {}, body: Buffer.from('Not found') };
    return {
      status: 200,
      headers: {
        'Content-Type': picture.type,
        'Cache-Control': 'public, max-age=31536000, immutable',
        'X-Content-Type-Options': 'nosniff',
      },
      body: picture.bytes,
    };
  }

  async function readCachedThumbnail(key: string): Promise<Picture | null> {
    const filename = safeCacheFilename(key);
    if (!filename) return null;
    try {
      const bytes = await readFile(join(cacheDirectory, filename));
      const type = detectImageMime(bytes);
      return type ? { bytes, type } : null;
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException;
      if (code !== 'ENOENT') warn('[thumbnail-cache] Could not read cached thumbnail:', message);
      return null;
    }
  }

  async function fillCache(key: string, remoteUrl: string): Promise<string | null> {
    const bytes = await downloadThumbnail(remoteUrl);
    if (!bytes) return null;
    silentHosts.delete(getHost(remoteUrl));
    try {
      await replaceLargeFile(join(cacheDirectory, safeCacheFilename(key)), bytes);
      return toAddress(key);
    } catch (error) {
      warn('[thumbnail-cache] Could not store thumbnail:', (error as Error).message);
      return null;
    }
  }

  return {
    installThumbnailProtocol, answerThumbnailRequest, resolveThumbnail, findCachedThumbnail, waitForThumbnail,
    takeCachedThumbnail, forgetThumbnails,
  };
}

function toAddress(key: string): string {
  return `${THUMBNAIL_SCHEME}://cache/${encodeURIComponent(key)}`;
}

function getHost(address: string | null): string | null {
  return address && URL.canParse(address) ? new URL(address).host : null;
}

function readKey(address: string): string | null {
  try {
    return decodeURIComponent(new URL(address).pathname.slice(1));
  } catch {
    return null;
  }
}
