/*
 * Lets the graph cover the window and puts it back. The class on the graph is the only record of
 * this, and the button's texts and icon are derived from it.
 */
import { findElement } from '../../../elements.ts';
import { t } from '../../../shell/translations.ts';

/** The expanded graph covers the window; what lies below it can't be reached by keyboard either. */
export function setChartExpanded(isExpanded: boolean): void {
  if (isExpanded === isChartExpanded()) return;
  const graph = findElement('sales-graph');
  graph.classList.toggle('is-expanded', isExpanded);
  const covered = [document.querySelector<HTMLElement>('.sidebar')!, ...graph.parentElement!.children] as HTMLElement[];
  // The graph is among its parent's children and must be left out, or it would become unusable
  // itself.
  for (const element of covered) if (element !== graph) element.inert = isExpanded;
  // Only after the class has changed, because the button reads it.
  syncExpandedButton();
}

export function isChartExpanded(): boolean {
  return findElement('sales-graph').classList.contains('is-expanded');
}

export function syncExpandedButton(): void {
  const isExpanded = isChartExpanded();
  const button = findElement('sales-expand-chart');
  button.title = button.ariaLabel = t(isExpanded ? 'sales.collapseGraph' : 'sales.expandGraph');
  button.ariaPressed = String(isExpanded);
  button.firstElementChild!.className = `icon icon-${isExpanded ? 'collapse' : 'expand'}`;
}
