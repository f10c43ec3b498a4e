import type { DevtoolsSession } from './devtools.ts';

/** Gives a function that tells whether the page's scripts wait for an answer of its own site. It follows them from its first call on. */
export function followRequests(page: DevtoolsSession): () => Promise<boolean> {
  const waiting = new Set<string>();
  let following: Promise<void> | null = null;

  page.on('Network.requestWillBeSent', ({ requestId, type, request, documentURL }) => {
    const isOwn = new URL(request.url).origin === new URL(documentURL).origin;
    if (isOwn && (type === 'Fetch' || type === 'XHR')) waiting.add(requestId);
  });
  // The end of an answer that no script reads is never told.
  for (const event of ['Network.responseReceived', 'Network.loadingFailed']) {
    page.on(event, ({ requestId }) => { waiting.delete(requestId); });
  }
  page.on('Page.frameNavigated', ({ frame }) => { if (!frame.parentId) waiting.clear(); });

  return async () => {
    // The browser need not keep the answers.
    await (following ??= page.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }));
    return waiting.size > 0;
  };
}
