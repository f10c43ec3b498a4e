/** What a function that runs in a page gets to work with. */
export type PageTools = ReturnType<typeof createPageTools>;

/** An element, or the selector of the first one. */
type Target = Element | string | null | undefined;

/** Runs in the page: it may use its argument and the page, and nothing else from around it. */
export function createPageTools(readCount: (text: string) => number | null) {
  const clean = (text: string): string => text.replace(/\s+/g, ' ').trim();

  function find(target: Target, scope: ParentNode = document): HTMLElement | null {
    return (typeof target === 'string' ? scope.querySelector<HTMLElement>(target) : target as HTMLElement) ?? null;
  }

  /** The element's text in one line; null without the element. */
  function text(target: Target, scope?: ParentNode): string | null {
    const element = find(target, scope);
    return element && clean(element.textContent ?? '');
  }

  return {
    text,

    texts: (selector: string, scope: ParentNode = document): string[] => {
      return Array.from(scope.querySelectorAll(selector), element => text(element)!);
    },

    /** As the page shows it: without hidden parts, in the capitals of its style. */
    shownText: (target: Target, scope?: ParentNode): string | null => {
      const element = find(target, scope);
      return element && clean(element.innerText);
    },

    /** The first whole number in the element's text, whatever separates its thousands. */
    count: (target: Target, scope?: ParentNode): number | null => readCount(text(target, scope) ?? ''),

    isShown: (target: Target, scope?: ParentNode): boolean => (find(target, scope)?.getClientRects().length ?? 0) > 0,

    /** The first one that is shown: there can be others that are hidden, such as those of other tabs, or for small screens. */
    findShown: (selector: string): HTMLElement | undefined => (
      Array.from(document.querySelectorAll<HTMLElement>(selector)).find(each => each.getClientRects().length > 0)),

    /** Whether the site leads on from the address, as it does for whoever has no session. */
    isLedAway: async (address: string): Promise<boolean> => {
      const answer = await fetch(address, { redirect: 'manual', signal: AbortSignal.timeout(10_000) }).catch(() => null);
      return answer?.type === 'opaqueredirect';
    },

    /** Why a request from the page got no answer, as the browser names such failures of a load. */
    nameFailure: (error: unknown): string => {
      return (error as Error).name === 'TimeoutError' ? 'ERR_TIMED_OUT' : 'ERR_CONNECTION_CLOSED';
    },
  };
}
