import type { NotificationStore } from './store.ts';

const KEY = 'agencies';

/**
 * The agencies whose sales and items the rules have compared before; undefined before the first evaluation. A new agency
 * joins them with its own refresh: in that of another agency, all that its first import has brought would pass for news.
 */
export function getCountedAgencies(store: NotificationStore): string[] | undefined {
  const agencies = store.getState(KEY);
  return Array.isArray(agencies) ? agencies as string[] : undefined;
}

export function setCountedAgencies(store: NotificationStore, agencies: string[]): void {
  store.setState(KEY, agencies);
}
