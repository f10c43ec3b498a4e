import { debug } from '../../../platform/logger.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { createDetailsReading } from '../items/details.ts';
import { readTogether } from '../items/itemScan.ts';
import { inPage } from '../pages/pageScript.ts';
import { requestText } from '../pages/requestKit.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { requireSession, site } from './page.ts';

const WORKERS = 4;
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
  const explain = requireSession(window, clock);
  const ask = (what: string, { sourceId }: RawAssetRecord): Promise<Answer | undefined> => {
    const path = `${prefix}/index.php?page=my_uploads_ajax&what=${what}&itemid=${encodeURIComponent(String(sourceId))}`;
    const headers = { Accept: 'application/json' };
    const request = { step: 'keywords', path, headers, retryDelayMs: 300, repeatsAlways: true, log: debug, clock };
    const read = () => requestText(window, site, request, readAnswer).catch(explain);
    return details.read(what, String(sourceId), read);
  };
  const waiting = assets.values();
  // All workers take from the same list.
  await readTogether(Array(WORKERS).fill(waiting), async (items: typeof waiting) => {
    for (const asset of items) {
      const answer = await ask('getKeywords', asset);
      if (answer) {
        asset.keywordsText = toText(answer.keywords);
        asset.keywords = toText(answer.keywords).split(',').map(keyword => keyword.trim()).filter(Boolean);
      }
      if (isCut(asset.description)) asset.description = toText((await ask('getDesc', asset))?.description) || asset.description;
      await clock.sleep(ITEM_PAUSE_MS);
    }
  });
  return assets;
}

function readAnswer(text: string): Answer {
  const answer: Answer = JSON.parse(text);
  if (answer.has_error) throw new Error('Pond5 returned an error.');
  return answer;
}

/** The tables end a long description in dots. */
export function isCut(description: unknown): boolean {
  return toText(description).endsWith('...');
}

function toText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
