import { showMessage } from './toasts.ts';
import { t } from './translations.ts';

const knownTroubles = new Set<string>();

/** Shows what is wrong with the computer, also where no page tells that its request has failed. */
export function tellTrouble(message: string): void {
  knownTroubles.add(message);
  showMessage(message, 'error');
}

/** A failure's own text is for the developer log, unless it is a sentence that `tellTrouble` has shown. */
export function describeFailure(error: unknown): string {
  const { message } = error as Error;
  return knownTroubles.has(message) ? message : t('message.operationFailed');
}
