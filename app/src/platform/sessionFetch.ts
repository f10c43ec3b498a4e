import type { BrowserProcess } from './browserProcess.ts';
import { LoadError } from './errors.ts';
import { type Target, withHiddenPage } from './targets.ts';
import type { SessionResponse } from './types.ts';

interface FetchOptions {
  headers?: Record<string, string>;
  timeoutMs?: number;
  userAgent?: string | null;
}

interface PausedResponse {
  requestId: string;
  request: { url: string; headers: Record<string, string> };
  responseStatusCode?: number;
  responseHeaders?: { name: string; value: string }[];
}

const TIMEOUT_MS = 90_000;

/**
 * A hidden page begins to load the address, and its document is taken away before it arrives there. To the site this is
 * an ordinary visit with all its cookies, and redirects, status and headers are known.
 */
export function fetchInSession(browser: BrowserProcess, url: string, options: FetchOptions = {}): Promise<SessionResponse> {
  return withHiddenPage(browser, target => {
    let timer: NodeJS.Timeout | undefined;
    const timeout = new Promise<never>((_, reject) => {
      timer = setTimeout(() => reject(new LoadError('ERR_TIMED_OUT', url)), options.timeoutMs ?? TIMEOUT_MS);
    });
    return Promise.race([takeResponse(target, url, options), timeout]).finally(() => clearTimeout(timer));
  });
}

async function takeResponse({ page, start }: Target, url: string, { headers, userAgent }: FetchOptions): Promise<SessionResponse> {
  const response = new Promise<SessionResponse>((resolve, reject) => {
    page.on('Fetch.requestPaused', (paused: PausedResponse) => {
      const isAnswer = paused.responseStatusCode !== undefined && !isRedirect(paused);
      if (isAnswer) readResponse(paused).then(resolve, reject);
      else letGo(paused).catch(reject);
    });
  });

  async function letGo({ requestId, request, responseStatusCode }: PausedResponse): Promise<void> {
    const isRequest = responseStatusCode === undefined;
    const wanted = isRequest && headers ? { headers: mergeHeaders(request.headers, headers) } : {};
    await page.send('Fetch.continueRequest', { requestId, ...wanted });
  }

  async function readResponse(paused: PausedResponse): Promise<SessionResponse> {
    const { body, base64Encoded } = await page.send('Fetch.getResponseBody', { requestId: paused.requestId });
    return {
      status: paused.responseStatusCode!,
      url: paused.request.url,
      headers: Object.fromEntries((paused.responseHeaders ?? []).map(({ name, value }) => [name.toLowerCase(), value])),
      body: Buffer.from(body, base64Encoded ? 'base64' : 'utf8'),
    };
  }

  await Promise.all([
    userAgent && page.send('Emulation.setUserAgentOverride', { userAgent }),
    page.send('Fetch.enable', {
      patterns: ['Request', 'Response'].map(requestStage => ({ urlPattern: '*', resourceType: 'Document', requestStage })),
    }),
  ]);
  // The site's own service worker would answer where nobody takes it. All this is in force at once: only the browser's word for it waits for
  // the empty page's process, which takes longer than most requests.
  void Promise.allSettled([start(), page.send('Network.enable'), page.send('Network.setBypassServiceWorker', { bypass: true })]);
  const failure = page.send('Page.navigate', { url }, 0).then(({ errorText }) => {
    throw new LoadError((errorText ?? 'net::ERR_FAILED').replace('net::', ''), url);
  });
  return Promise.race([response, failure]);
}

function isRedirect({ responseStatusCode = 0, responseHeaders = [] }: PausedResponse): boolean {
  return responseStatusCode >= 300 && responseStatusCode < 400
    && responseHeaders.some(({ name }) => name.toLowerCase() === 'location');
}

function mergeHeaders(own: Record<string, string>, wanted: Record<string, string>): { name: string; value: string }[] {
  const names = Object.keys(wanted).map(name => name.toLowerCase());
  const kept = Object.entries(own).filter(([name]) => !names.includes(name.toLowerCase()));
  return [...kept, ...Object.entries(wanted)].map(([name, value]) => ({ name, value }));
}
