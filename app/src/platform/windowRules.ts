import type { DevtoolsSession } from './devtools.ts';
import { isPackaged } from './runMode.ts';
import type { WindowOptions } from './types.ts';

// Scripts in a world of their own: the page neither sees them nor can it change them.
const WORLD = 'window-rules';
const PRESS_KEY = 'pressKey';

const APPLICATION_KEYS = ['F11', 'Ctrl+q'] as const;
export type ApplicationKey = (typeof APPLICATION_KEYS)[number];

// These keys open ordinary browser windows and the browser's own pages, print or save the page, or close the window.
const BROWSER_KEYS = [
  'F1', 'F7', ...'notpswuhjd'.split('').map(key => `Ctrl+${key}`),
  ...'notpswbmad'.split('').map(key => `Ctrl+Shift+${key}`), 'Ctrl+Shift+delete',
  'Shift+escape',
];
const DEVELOPER_KEYS = ['F12', 'Ctrl+Shift+i', 'Ctrl+Shift+j', 'Ctrl+Shift+c'];
const RELOAD_KEYS = ['F5', 'Ctrl+F5', 'Shift+F5', 'Ctrl+r', 'Ctrl+Shift+r'];

/** Keeps the browser's own keys, menus and page titles out of a window that the user sees. */
export async function applyWindowRules(
  page: DevtoolsSession, options: WindowOptions, onKey: (key: ApplicationKey) => void,
): Promise<void> {
  const isOwnPage = options.bridge !== undefined;
  page.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name === PRESS_KEY) onKey(payload);
  });
  const rules = {
    applicationKeys: APPLICATION_KEYS,
    blockedKeys: [...BROWSER_KEYS, ...(isPackaged ? [...DEVELOPER_KEYS, ...(isOwnPage ? RELOAD_KEYS : [])] : [])],
    hasContextMenu: !isOwnPage,
    opensWindows: options.popups === 'allow',
  };
  await Promise.all([
    isOwnPage && page.send('Runtime.addBinding', { name: PRESS_KEY, executionContextName: WORLD }),
    addScript(page, `(${RULES_SCRIPT})(${JSON.stringify(rules)})`),
    options.title !== undefined && keepTitle(page, options.title, options.titleDomains),
  ]);
}

/** The native title follows the title of the document. This one stays whatever the page does. */
export async function keepTitle(page: DevtoolsSession, title: string, domains: string[] | null = null): Promise<void> {
  await addScript(page, `(${TITLE_SCRIPT})(${JSON.stringify(title)}, ${JSON.stringify(domains)})`);
}

async function addScript(page: DevtoolsSession, source: string): Promise<void> {
  await page.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: WORLD, runImmediately: true });
}

const RULES_SCRIPT = `rules => {
  addEventListener('keydown', event => {
    const modifiers = (event.ctrlKey || event.metaKey ? 'Ctrl+' : '') + (event.shiftKey ? 'Shift+' : '');
    const key = modifiers + (/^F\\d+$/.test(event.key) ? event.key : event.key.toLowerCase());
    if (event.altKey) return;
    if (rules.applicationKeys.includes(key)) {
      event.preventDefault();
      if (!event.repeat) globalThis.${PRESS_KEY}?.(key);
    } else if (rules.blockedKeys.includes(key)) event.preventDefault();
  }, true);

  // These addresses are blocked (see profiles.ts), and the browser's notice of that would take the place of the page.
  addEventListener('click', event => {
    const link = event.composedPath().find(node => node.matches?.('a[href], area[href]'));
    if (/^(mailto|s?news):/.test(link?.protocol)) event.preventDefault();
  }, true);

  if (!rules.hasContextMenu) addEventListener('contextmenu', event => event.preventDefault(), true);

  const refuseNewWindow = event => {
    const link = event.composedPath().find(node => node.matches?.('a[href], area[href]'));
    const wantsWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
      || !['', '_self', '_top', '_parent'].includes(link?.target ?? '');
    if (link && wantsWindow) event.preventDefault();
  };
  if (!rules.opensWindows) {
    addEventListener('click', refuseNewWindow, true);
    addEventListener('auxclick', refuseNewWindow, true);
  }
}`;

const TITLE_SCRIPT = `(title, domains) => {
  const isFirst = globalThis.wantedTitle === undefined;
  // An empty page belongs to the one that has opened it. Where nothing tells whose it is, an advertisement can have written it.
  const origin = location.origin === 'null' ? self.origin : location.origin;
  const { protocol, hostname } = origin === 'null' ? location : new URL(origin);
  // No site has written the page that a window opens with, or the browser's own on an error.
  const isNamed = !domains || ['file:', 'chrome-error:'].includes(protocol) || domains.some(domain => (
    (protocol === 'https:' || hostname.endsWith('.localhost')) && ('.' + hostname).endsWith('.' + domain)));
  globalThis.wantedTitle = isNamed ? title : (origin === 'null' ? protocol : origin) + ' – ' + title;
  const keep = () => {
    if (document.head && document.title !== globalThis.wantedTitle) document.title = globalThis.wantedTitle;
  };
  keep();
  if (!isFirst || window !== window.top) return;
  const observer = new MutationObserver(keep);
  observer.observe(document, { childList: true, subtree: true });
  addEventListener('DOMContentLoaded', () => {
    observer.disconnect();
    observer.observe(document.head, { childList: true, subtree: true, characterData: true });
    keep();
  });
}`;
