import { join } from 'node:path';

import { replaceFile } from '../../../platform/files.ts';
import { getDesktopFolder } from '../../../platform/index.ts';
import { info, redactUrl, warn } from '../../../platform/logger.ts';
import { isPackaged } from '../../../platform/runMode.ts';
import { systemClock } from '../../common/clock.ts';
import { inPage } from './pageScript.ts';
import type { ScrapePage } from './scrapeWindow.ts';
import { type AgencySite, repeatAttempt } from './site.ts';

/** Pages go on filling themselves after they have loaded. */
const FILLING_MS = 4500;

export interface SavedPages {
  outputDirectory: string;
  pages: string[];
}

/**
 * For developers who write or mend a reader: saves pages of the site as the signed-in account sees them, in a folder on
 * the desktop. `pages` has the name of each page and its path, or its whole address when it is on another site. The first
 * page that fails ends it, unless `onFailure` takes the error.
 */
export async function savePages(
  scrapeWindow: ScrapePage, site: AgencySite, pages: Record<string, string>, clock = systemClock,
  onFailure = (_name: string, error: unknown): void => { throw error; },
): Promise<SavedPages> {
  if (isPackaged) throw new Error('Pages are saved in development runs only.');
  const outputDirectory = join(getDesktopFolder(), `${site.name} Pages`);
  info(`[${site.id}] Saving pages to: ${outputDirectory}`);
  const saved: string[] = [];
  for (const [name, path] of Object.entries(pages)) {
    try {
      const request = { step: `${name} page`, attempts: 4, retryDelayMs: 1500, repeatsAlways: true, clock };
      const { href, origin } = new URL(path, site.origin);
      await repeatAttempt(site, request, () => scrapeWindow.load(href));
      await clock.sleep(FILLING_MS);
      // Another page than the wanted one is saved, too: it may be just what the developer has to see.
      const address = scrapeWindow.getUrl();
      if (!address.startsWith(`${origin}/`)) warn(`[${site.id}] Unexpected address of ${name}:`, redactUrl(address));
      const file = join(outputDirectory, `${site.id}-${name}`);
      replaceFile(`${file}.html`, await inPage(scrapeWindow, () => document.documentElement.outerHTML));
      replaceFile(`${file}.mhtml`, await scrapeWindow.saveArchive());
      saved.push(name);
    } catch (error) {
      onFailure(name, error);
    }
  }
  return { outputDirectory, pages: saved };
}
