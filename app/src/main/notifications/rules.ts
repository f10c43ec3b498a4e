import type { Reading } from '../figures/thread/models.ts';
import type { NewNotification, NotificationStore } from './store.ts';

/** What every rule works with. */
export interface RuleTools {
  store: NotificationStore;
  create: (notification: NewNotification) => void;
}

/** What an evaluation needs before its rules can compare anything. */
export interface EvaluationTools {
  store: NotificationStore;
  reading: Reading['notifications'];
  now: () => number;
  /** Stores all that the rules create and remember, or nothing: half of it would be said again, or never. */
  apply: (rules: (tools: RuleTools) => void) => void;
}

/** For what stays true for months: it is not told again when the user has cleared the history. */
export function createOnce({ store, create }: RuleTools, notification: NewNotification): void {
  if (store.getState(notification.eventKey) === true) return;
  store.setState(notification.eventKey, true);
  create(notification);
}
