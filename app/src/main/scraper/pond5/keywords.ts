import { debug } from '../../../platform/logger.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { createDetailsReading } from '../items/details.ts';
import { readTogether } from '../items/itemScan.ts';
import { inPage } from '../pages/pageScript.ts';
import { requestText } from '../pages/requestDocument.ts';
import { requestJson } from '../pages/requestKit.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { repeatAttempt } from '../pages/site.ts';
import { SiteError } from '../pages/siteError.ts';
import { site } from './page.ts';

const WORKERS = 4;
const ATTEMPTS = 3;
const RETRY_DELAY_MS = 300;
const ITEM_PAUSE_MS = 25;

interface Answer {
  has_error?: unknown;
  keywords?: unknown;
  description?: unknown;
}

/** Adds what the tables lack: all keywords, and the descriptions that they cut. An item can do without either. */
export async function enrichAssetsWithRemoteMetadata(
  window: ScrapePage, assets: RawAssetRecord[], clock: Clock = systemClock, details = createDetailsReading(clock),
): Promise<RawAssetRecord[]> {
  if (assets.length === 0) return assets;
  const prefix = await inPage(window, () => (typeof P5 === 'undefined' ? '' : P5._lpp ?? ''));
  let failures = 0;
  const ask = (what: string, { sourceId }: RawAssetRecord): Promise<Answer | undefined> => {
    const path = `${prefix}/index.php?page=my_uploads_ajax&what=${what}&itemid=${encodeURIComponent(String(sourceId))}`;
    return details.read(what, String(sourceId), () => requestAnswer(window, path, clock).catch((error: unknown) => {
      failures += 1;
      throw error;
    }));
  };
  const waiting = assets.values();
  // All workers take from the same list.
  const workers = Array.from({ length: Math.min(WORKERS, assets.length) }, () => waiting);
  await readTogether(workers, async items => {
    for (const asset of items) {
      const keywords = await ask('getKeywords', asset);
      if (keywords) addKeywords(asset, keywords);
      if (isCut(asset.description)) asset.description = toText((await ask('getDesc', asset))?.description) || asset.description;
      if (!details.isOver()) await clock.sleep(ITEM_PAUSE_MS);
    }
  });
  // A session that has ended withholds them, too. Then this request fails.
  if (failures > 0) await requestText(window, site, { step: 'keywords', path: '/my-recent-sales', clock }, () => {});
  return assets;
}

/** Fails when the site did not tell, however often it was asked. */
async function requestAnswer(window: ScrapePage, path: string, clock: Clock): Promise<Answer> {
  const request = { step: 'keywords', attempts: ATTEMPTS, retryDelayMs: RETRY_DELAY_MS, log: debug, clock };
  return repeatAttempt(site, request, async () => {
    const { status, body, code = null } = await requestJson<Answer>(window, path);
    const isAnswer = status >= 200 && status < 300 && body && typeof body === 'object' && !('__unparsable' in body);
    if (isAnswer && !body.has_error) return body;
    throw new SiteError(`${site.name} keywords: nothing told, with status ${status}`, { code, outlook: 'passing' });
  });
}

function addKeywords(asset: RawAssetRecord, { keywords }: Answer): void {
  asset.keywordsText = toText(keywords);
  asset.keywords = toText(keywords).split(',').map(keyword => keyword.trim()).filter(Boolean);
}

/** The tables end a long description in dots. */
export function isCut(description: unknown): boolean {
  return toText(description).endsWith('...');
}

function toText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
