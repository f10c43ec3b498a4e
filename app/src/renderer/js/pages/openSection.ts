import { scrollToElement } from '../elements.ts';
import type { PageName } from '../shell/fragments.ts';
import { appRouter } from '../shell/router.ts';

/** Leads to a section of another page, and opens it where it is folded. */
export function openSection(page: PageName, id: string, block: ScrollLogicalPosition): void {
  appRouter.showPage(page);
  // The page has no size before the next frame.
  requestAnimationFrame(() => {
    const section = document.getElementById(id);
    if (!section) return;
    if (section instanceof HTMLDetailsElement) section.open = true;
    scrollToElement(section, block);
    // The keyboard and screen readers go on there, too.
    section.querySelector('summary')?.focus({ preventScroll: true });
  });
}
