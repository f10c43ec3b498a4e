import { sep } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import type { DevtoolsSession } from './devtools.ts';
import { answerScheme, getSchemePatterns } from './schemes.ts';
import type { MessageSender } from './types.ts';

let pagesFolder: string | null = null;
const lentAddresses = new Set<string>();

export function setPagesFolder(folder: string): void {
  pagesFolder = folder;
}

/** The start that the addresses of all own page files have. */
export function getPagesAddress(): string {
  if (pagesFolder === null) throw new Error('The application has not been started: its pages folder is unknown');
  return pathToFileURL(pagesFolder + sep).href;
}

export function isOwnPageAddress(url: string): boolean {
  try {
    // The path as the browser reads it: without "..", however that is written.
    return pathToFileURL(fileURLToPath(url)).href.startsWith(getPagesAddress());
  } catch {
    return false;
  }
}

/** Lets the pages ask for a file at this address, which is saved and not shown. Returns the function that ends it. */
export function lendAddress(url: string): () => void {
  lentAddresses.add(url);
  return () => { lentAddresses.delete(url); };
}

/** Whether the sender is one of the application's own page files itself, and not a frame in it. */
export function isOwnPage({ frame }: MessageSender): boolean {
  return frame.isMain && isOwnPageAddress(frame.url);
}

/** Pages show pictures and films by addresses from sites. One that names a file may only name an own page file. */
const FILE_PATTERNS = ['Image', 'Media'].map(resourceType => ({ urlPattern: 'file:*', resourceType }));

/** Keeps a window on the page that the application loads in it, and answers the schemes of `handleScheme`. */
export async function guardOwnPage(page: DevtoolsSession, getWantedUrl: () => string): Promise<void> {
  page.on('Fetch.requestPaused', ({ requestId, request: { url }, resourceType }) => {
    const isAllowed = resourceType === 'Document'
      ? lentAddresses.has(url) || stripQuery(url) === stripQuery(getWantedUrl())
      : isOwnPageAddress(url);
    // The page may have gone before its answer.
    answerRequest(page, requestId, url, isAllowed).catch(() => {});
  });
  await page.send('Fetch.enable', {
    patterns: [{ urlPattern: '*', resourceType: 'Document' }, ...FILE_PATTERNS, ...getSchemePatterns()],
  });
}

async function answerRequest(page: DevtoolsSession, requestId: string, url: string, isAllowed: boolean): Promise<void> {
  if (await answerScheme(page, requestId, url)) return;
  if (isAllowed) await page.send('Fetch.continueRequest', { requestId });
  else await page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
}

function stripQuery(url: string): string {
  return url.split(/[?#]/, 1)[0]!;
}
