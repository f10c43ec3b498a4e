import { debug } from '../../platform/logger.ts';
import type { NotificationRule, NotificationSettings } from '../../shared/notifications.ts';
import type { Reading } from '../figures/thread/models.ts';
import type { NewNotification, NotificationStore } from './store.ts';

/** What every rule works with. */
export interface RuleTools {
  store: NotificationStore;
  create: (notification: NewNotification) => void;
  /** For what stays true for months: it is not told again when the user has cleared the history. */
  createOnce: (notification: NewNotification) => void;
}

/** What an evaluation needs before its rules can compare anything. */
export interface EvaluationTools {
  store: NotificationStore;
  reading: Reading['notifications'];
  now: () => number;
  /**
   * Stores all that the rules create and remember in one transaction: of a part alone, news would be told twice or never.
   * `create` answers whether the event is new.
   */
  apply: (rules: (create: (notification: NewNotification) => boolean) => void) => void;
}

/** Why a rule that compares with earlier values tells nothing after a first import. */
export const NO_NEWS = 'a first import sets what later updates are compared with';

/** Runs the rules of one evaluation. Each returns what the log says if it has told nothing: users ask for the reason. */
export function createRuleRunner(
  store: NotificationStore, settings: NotificationSettings, create: (notification: NewNotification) => boolean,
) {
  return (rule: NotificationRule, work: (tools: RuleTools) => string): void => {
    const areNew: boolean[] = [];
    const reason = work({
      store,
      create: notification => { areNew.push(create(notification)); },
      createOnce(notification) {
        const isKnown = store.getState(notification.eventKey) === true;
        if (!isKnown) store.setState(notification.eventKey, true);
        areNew.push(!isKnown && create(notification));
      },
    });
    if (!areNew.includes(true)) explainSilence(settings, rule, areNew.length > 0 ? 'it has told that before' : reason);
  };
}

export function explainSilence(settings: NotificationSettings, rule: NotificationRule, reason: string): void {
  if (settings[rule].enabled) debug(`[notifications] ${rule} tells nothing: ${reason}.`);
}
