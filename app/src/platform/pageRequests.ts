import type { DevtoolsSession } from './devtools.ts';

/**
 * Gives a function that tells how the page's own site has answered its scripts, also from another of its hosts. It follows them from its first
 * call on.
 */
export function followRequests(page: DevtoolsSession): () => Promise<(number | null)[]> {
  const answers = new Map<string, number | null>();
  let following: Promise<void> | null = null;

  page.on('Network.requestWillBeSent', ({ requestId, type, request }) => {
    if (request.isSameSite && (type === 'Fetch' || type === 'XHR')) answers.set(requestId, null);
  });
  // The end of an answer that no script reads is never told.
  page.on('Network.responseReceived', ({ requestId, response }) => { if (answers.has(requestId)) answers.set(requestId, response.status); });
  page.on('Network.loadingFailed', ({ requestId }) => { if (answers.get(requestId) === null) answers.set(requestId, 0); });
  page.on('Page.frameNavigated', ({ frame }) => { if (!frame.parentId) answers.clear(); });

  return async () => {
    // The browser need not keep the answers.
    await (following ??= page.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }));
    return [...answers.values()];
  };
}
