/*
 * Fills the shell's page sections with HTML read through window.api. One list of names gives both
 * the type and the targets: goals becomes section page-goals and fragment pages/goals/index.html.
 */
import { getElement } from '../elements.ts';

const PAGE_NAMES = [
  'dashboard', 'agencies', 'sales', 'portfolio', 'collections', 'goals', 'portfolio-trends', 'sales-stats', 'upload-stats',
  'keywords', 'hot-sales', 'rank-tracking', 'settings', 'help-support',
] as const;

export type PageName = (typeof PAGE_NAMES)[number];

/** Each page's section in the shell and the fragment that fills it. */
export const PAGE_COMPONENTS = PAGE_NAMES.map(page => ({ elementId: `page-${page}`, fileName: `pages/${page}/index.html` }));

/**
 * The fragments load side by side; one failure rejects the whole, while the other loads still run
 * on.
 */
export async function loadAllPages(): Promise<void> {
  await Promise.all(PAGE_COMPONENTS.map(({ elementId, fileName }) => loadComponent(elementId, fileName)));
}

export async function loadComponent(elementId: string, fileName: string): Promise<void> {
  const container = getElement(elementId);
  if (!container) throw new Error(`Container not found: ${elementId}`);
  container.innerHTML = await window.api.loadPage(fileName);
}
