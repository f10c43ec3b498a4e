import { announce } from './events.ts';
import type { PageName } from './fragments.ts';

export const DEFAULT_PAGE: PageName = 'dashboard';

let lastDispatchedPage: string | null = null;

export const appRouter = {
  /** Binds the sidebar and the address, then shows the page that the address names. */
  initialize(): void {
    for (const entry of findNavigationEntries()) {
      entry.addEventListener('click', ({ detail }) => {
        showPage(entry.dataset.page!);
        // A click without a pointer came from the keyboard, which goes on from the page.
        if (detail === 0) focusHeading();
      });
    }
    window.addEventListener('hashchange', () => showPage(activePage(), { updateHash: false }));
    showPage(activePage(), { updateHash: false });
  },
  showPage,
};

/** The page that the address names, whether there is one of that name or not. */
export function activePage(): string {
  return location.hash.slice(1).trim() || DEFAULT_PAGE;
}

function showPage(page: string, { updateHash = true } = {}): void {
  const sections = [...document.querySelectorAll<HTMLElement>('.page[data-page]')];
  const target = sections.some(section => section.dataset.page === page) ? page : DEFAULT_PAGE;
  const isNew = target !== lastDispatchedPage;
  const leftPage = document.activeElement?.closest<HTMLElement>('.page');
  // Before the page is shown: both make the browser lay out the window, which would then mean a half-drawn page.
  if (isNew) document.querySelector('.main-content')?.scrollTo(0, 0);
  if (updateHash && location.hash !== `#${target}`) history.pushState(null, '', `#${target}`);

  for (const section of sections) {
    const shown = section.dataset.page === target;
    section.classList.toggle('active', shown);
    section.hidden = !shown;
  }
  for (const entry of findNavigationEntries()) {
    const current = entry.dataset.page === target;
    entry.classList.toggle('active', current);
    if (current) entry.setAttribute('aria-current', 'page');
    else entry.removeAttribute('aria-current');
  }
  if (!isNew) return;
  lastDispatchedPage = target;
  // Out of sight with its page, an open dialog would still block the window.
  for (const dialog of document.querySelectorAll<HTMLDialogElement>('.page:not(.active) dialog[open]')) dialog.close();
  announce('app:page-changed', { page: target });
  // The keyboard must not stay behind on a page that has gone, nor in its dialog.
  if (leftPage && leftPage.dataset.page !== target) focusHeading();
}

function focusHeading(): void {
  // A page with goals is headed by one of them.
  const heading = [...document.querySelectorAll<HTMLElement>('.page.active h1')].find(each => each.checkVisibility());
  if (!heading) return;
  heading.tabIndex = -1;
  heading.focus({ preventScroll: true });
}

function findNavigationEntries(): NodeListOf<HTMLElement> {
  return document.querySelectorAll<HTMLElement>('.sidebar-item[data-page]');
}
