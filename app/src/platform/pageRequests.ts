import type { DevtoolsSession } from './devtools.ts';
import type { ScriptAnswer } from './types.ts';

/** Times and the like, by which pages keep their requests out of the browser's store. */
const PASSING_NUMBERS = /\d{6,}/g;

/**
 * Gives a function that tells how the page's scripts were answered: by its own site, also from another of its hosts, and whether by others. It
 * follows them from its first call on. From then on, no service worker answers in the site's place.
 */
export function followRequests(page: DevtoolsSession): () => Promise<ScriptAnswer[]> {
  const answers = new Map<string, ScriptAnswer>();
  let following: Promise<unknown> | null = null;

  page.on('Network.requestWillBeSent', ({ requestId, loaderId, type, request }) => {
    // Of a worker's script, the page hears no more: the answer is told to the worker.
    if (loaderId === '') return;
    // What a page fetches ahead for its scripts has no type of its own.
    const isData = type === 'Fetch' || type === 'XHR' || (type === 'Other' && request.isLinkPreload);
    if (!isData && type !== 'Script' && type !== 'Document') return;
    const canAsk = !isData || !request.isSameSite;
    const isElsewhere = isData && canAsk;
    // What is sent to others mostly tells of the visitor, in other words each time. It can also stand in the address, under other names on each page.
    const address = isElsewhere ? request.url.replace(/\?.*/s, '') : request.url;
    const sent = canAsk || request.method === 'GET' ? '' : request.postData ?? request.method;
    answers.set(requestId, { asked: `${address.replace(PASSING_NUMBERS, '')} ${sent}`, canAsk, isElsewhere, status: null, size: 0 });
  });
  const note = (requestId: string, status: number): void => {
    const answer = answers.get(requestId);
    if (answer) answer.status ??= answer.canAsk ? 200 : status;
  };
  page.on('Network.responseReceived', ({ requestId, response }) => note(requestId, response.status));
  page.on('Network.loadingFailed', ({ requestId }) => note(requestId, 0));
  // The end of an answer that no script reads is never told.
  page.on('Network.dataReceived', ({ requestId, dataLength }) => {
    const answer = answers.get(requestId);
    if (answer) answer.size += dataLength;
  });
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
