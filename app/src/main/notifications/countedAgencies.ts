import type { NotificationStore } from './store.ts';

const KEY = 'agencies';

/**
 * The agencies whose sales and items the rules have compared before; none is known before the first evaluation. Another
 * one joins with its own refresh: what its first import has brought would pass for news in the refresh of any other.
 */
export function getCountedAgencies(store: NotificationStore): string[] | undefined {
  const agencies = store.getState(KEY);
  return Array.isArray(agencies) ? agencies as string[] : undefined;
}

export function setCountedAgencies(store: NotificationStore, agencies: string[]): void {
  store.setState(KEY, agencies);
}
