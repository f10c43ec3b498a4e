import { debug, warn } from '../../../platform/logger.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import type { RawAssetRecord } from '../../database/records.ts';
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
  window: ScrapePage, assets: RawAssetRecord[], clock: Clock = systemClock,
): Promise<RawAssetRecord[]> {
  if (assets.length === 0) return assets;
  const prefix = await inPage(window, () => (typeof P5 === 'undefined' ? '' : P5._lpp ?? ''));
  const ask = (what: string, { sourceId }: RawAssetRecord): Promise<Answer | null> => {
    const item = encodeURIComponent(String(sourceId));
    return requestAnswer(window, `${prefix}/index.php?page=my_uploads_ajax&what=${what}&itemid=${item}`, clock);
  };
  const failures = { keywords: 0, descriptions: 0 };
  const waiting = assets.values();
  // All workers take from the same list.
  const workers = Array.from({ length: Math.min(WORKERS, assets.length) }, () => waiting);
  await readTogether(workers, async items => {
    for (const asset of items) {
      const keywords = await ask('getKeywords', asset);
      if (keywords) addKeywords(asset, keywords);
      else failures.keywords += 1;
      if (isCut(asset.description)) {
        const description = await ask('getDesc', asset);
        asset.description = toText(description?.description) || asset.description;
        if (!description) failures.descriptions += 1;
      }
      await clock.sleep(ITEM_PAUSE_MS);
    }
  });

  if (failures.keywords + failures.descriptions > 0) {
    // Only the next comparison of the whole portfolio asks for them again. So this request fails if the session has ended.
    await requestText(window, site, { step: 'keywords', path: '/my-recent-sales', clock }, () => {});
    warn(`[pond5] Of ${assets.length} items, ${failures.keywords} are without keywords`
      + ` and ${failures.descriptions} without their full description.`);
  }
  return assets;
}

/** Null when the site did not tell, however often it was asked. */
async function requestAnswer(window: ScrapePage, path: string, clock: Clock): Promise<Answer | null> {
  const request = { step: 'keywords', attempts: ATTEMPTS, retryDelayMs: RETRY_DELAY_MS, log: debug, clock };
  return repeatAttempt(site, request, async attempt => {
    const { status, body } = await requestJson<Answer>(window, path);
    const isAnswer = status >= 200 && status < 300 && body && typeof body === 'object' && !('__unparsable' in body);
    if (isAnswer && !body.has_error) return body;
    if (attempt === ATTEMPTS) return null;
    throw new SiteError(`nothing told, with status ${status}`, { outlook: 'passing' });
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
