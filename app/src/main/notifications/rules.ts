import type { Reading } from '../reading/models.ts';
import type { NewNotification, NotificationStore } from './store.ts';

/** What every rule works with. */
export interface RuleTools {
  store: NotificationStore;
  reading: Reading['notifications'];
  create: (notification: NewNotification) => unknown;
  now: () => number;
}

/** Whether a value that was known before has now reached the threshold. */
export function crossed(previous: number | undefined, current: number, threshold: number): boolean {
  return previous !== undefined && previous < threshold && current >= threshold;
}
