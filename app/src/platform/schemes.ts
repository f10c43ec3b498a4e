import type { DevtoolsSession } from './devtools.ts';
import type { SchemeResponse } from './types.ts';

type SchemeHandler = (url: string) => Promise<SchemeResponse>;

const handlers = new Map<string, SchemeHandler>();

/** Answers the pictures and other parts that the application's own pages load from `scheme://…`. */
export function handleScheme(scheme: string, handler: SchemeHandler): void {
  handlers.set(`${scheme}:`, handler);
}

/** The requests that a page must pause for this application, as patterns of the protocol. */
export function getSchemePatterns(): { urlPattern: string }[] {
  return [...handlers.keys()].map(protocol => ({ urlPattern: `${protocol}//*` }));
}

/** False when the address belongs to none of the schemes. */
export async function answerScheme(page: DevtoolsSession, requestId: string, url: string): Promise<boolean> {
  const handler = handlers.get(new URL(url).protocol);
  if (!handler) return false;
  try {
    const { status, headers, body } = await handler(url);
    await page.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      body: body.toString('base64'),
    });
  } catch {
    await page.send('Fetch.failRequest', { requestId, errorReason: 'Failed' });
  }
  return true;
}
