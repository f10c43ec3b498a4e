/** What a function that runs in a page gets to work with. */
export type PageTools = ReturnType<typeof createPageTools>;

/** An element, or a selector: that means the first one that is shown, or else the first. */
type Target = Element | string | null | undefined;

/** Runs in the page: it may use its argument and the page, and nothing else from around it. */
export function createPageTools(readCount: (text: string) => number | null) {
  const clean = (text: string): string => text.replace(/\s+/g, ' ').trim();

  /** A page can hold the same once more, hidden, as for narrow windows or in another tab. That can be out of date, or of something else. */
  function findAllShown(selector: string, scope: ParentNode = document): HTMLElement[] {
    return Array.from(scope.querySelectorAll<HTMLElement>(selector)).filter(element => (
      // A row of a grid can have no box of its own.
      [element, ...element.children].some(box => box.checkVisibility({ visibilityProperty: true }))));
  }

  function find(target: Target, scope: ParentNode = document): HTMLElement | null {
    if (typeof target !== 'string') return target as HTMLElement ?? null;
    return findAllShown(target, scope)[0] ?? scope.querySelector<HTMLElement>(target);
  }

  /** Without its hidden parts: a label can have itself once more in bold, to keep that width. */
  function readShown(element: Element): string {
    const isHidden = getComputedStyle(element).visibility !== 'visible';
    return Array.from(element.childNodes, node => {
      if (!(node instanceof Element)) return node instanceof Text ? node.data : '';
      const { display, visibility } = getComputedStyle(node);
      return display === 'none' || (visibility !== 'visible' && !isHidden) ? '' : readShown(node);
    }).join('');
  }

  /** The element's text in one line; null without the element. */
  function text(target: Target, scope?: ParentNode): string | null {
    const element = find(target, scope);
    return element && clean(readShown(element));
  }

  return {
    findAllShown,

    text,

    /** What `read` takes of these elements, by its name. Of several with the same name, the first one that is shown counts. */
    readNamed: <Value>(
      selector: string, read: (element: HTMLElement) => readonly [name: string | null | undefined, value: Value],
    ): Record<string, Value> => {
      const elements = [...findAllShown(selector), ...document.querySelectorAll<HTMLElement>(selector)];
      return Object.fromEntries(elements.map(read).filter(([name]) => name).reverse());
    },

    texts: (selector: string, scope: ParentNode = document): string[] => {
      return Array.from(scope.querySelectorAll(selector), element => text(element)!);
    },

    /** As the page shows it: without hidden parts, in the capitals of its style. */
    shownText: (target: Target, scope?: ParentNode): string | null => {
      const element = find(target, scope);
      return element && clean(element.innerText);
    },

    /** The whole address of the first picture. Until that is seen, another one can be in its place. */
    picture: (scope?: ParentNode): string | null => {
      const image = scope?.querySelector('img');
      const href = image?.dataset.src || image?.getAttribute('src');
      return image && href ? Object.assign(image.ownerDocument.createElement('a'), { href }).href : null;
    },

    /** The first whole number in the element's text, whatever separates its thousands. */
    count: (target: Target, scope?: ParentNode): number | null => readCount(text(target, scope) ?? ''),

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
