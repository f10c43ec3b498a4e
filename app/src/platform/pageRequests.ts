import type { DevtoolsSession } from './devtools.ts';

/**
 * Gives a function that tells how the page's own site has answered its scripts, also from another of its hosts. It follows them from its first
 * call on. From then on, no service worker answers in the site's place.
 */
export function followRequests(page: DevtoolsSession): () => Promise<(number | null)[]> {
  const answers = new Map<string, number | null>();
  let following: Promise<unknown> | null = null;

  page.on('Network.requestWillBeSent', ({ requestId, type, request }) => {
    if (request.isSameSite && (type === 'Fetch' || type === 'XHR')) answers.set(requestId, null);
  });
  // The end of an answer that no script reads is never told.
  page.on('Network.responseReceived', ({ requestId, response }) => { if (answers.has(requestId)) answers.set(requestId, response.status); });
  page.on('Network.loadingFailed', ({ requestId }) => { if (answers.get(requestId) === null) answers.set(requestId, 0); });
  page.on('Page.frameNavigated', ({ frame }) => { if (!frame.parentId) answers.clear(); });

  return async () => {
    following ??= Promise.all([
      // The browser need not keep the answers.
      page.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }),
      // It could show what it has kept of the site since the last time.
      page.send('Network.setBypassServiceWorker', { bypass: true }),
    ]);
    await following;
    return [...answers.values()];
  };
}
