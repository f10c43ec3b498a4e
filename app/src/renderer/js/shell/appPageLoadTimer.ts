import { createPageLoadTimer } from './pageLoadTimer.ts';

/** How old each page's data is. */
export const appPageLoadTimer = createPageLoadTimer();

// Before any page listens: what it reads on such an event is newer than the change.
for (const event of ['app:data-invalidated', 'app:day-changed'] as const) {
  window.addEventListener(event, () => appPageLoadTimer.invalidateData());
}
