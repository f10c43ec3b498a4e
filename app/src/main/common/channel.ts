import * as platform from '../../platform/index.ts';
import type { AppWindow, MessageSender } from '../../platform/types.ts';
import type { Messages, Pushes, Reply, RequestName } from '../../shared/requests.ts';
import { explainTrouble, noteDamage } from './trouble.ts';

/** The arguments are `unknown`: types do not check what a page sends. */
type Handler<Name extends RequestName> = (
  event: MessageSender, ...args: unknown[]
) => Reply<Name> | Promise<Reply<Name>>;

/** Answers a request that not every page may send: the handler itself first checks who sends it. */
export function handleRequest<Name extends RequestName>(channel: Name, handler: Handler<Name>): void {
  platform.handleRequest(channel, explainFailures(handler), { hasSenderRule: true });
}

/** Answers a read that every page of the application may ask for. */
export function handleRead<Name extends RequestName>(
  channel: Name, read: (...args: unknown[]) => Reply<Name> | Promise<Reply<Name>>,
): void {
  platform.handleRequest(channel, explainFailures((_event, ...args) => read(...args)));
}

/**
 * A full disk and other troubles of the computer are told in the same words everywhere. The push tells the user of them also
 * where a page doesn't show why its request has failed.
 */
function explainFailures(handler: (event: MessageSender, ...args: unknown[]) => unknown): typeof handler {
  return async (event, ...args) => {
    try {
      return await handler(event, ...args);
    } catch (error) {
      noteDamage(error);
      const message = explainTrouble(error);
      if (message === null) throw error;
      push(event.window, 'app:trouble', message);
      throw new Error(message, { cause: error });
    }
  };
}

/** Listens to a message that gets no answer. */
export function handleMessage(
  channel: keyof Messages, listener: (event: MessageSender, ...args: unknown[]) => void,
): void {
  platform.handleMessage(channel, listener);
}

export function push<Name extends keyof Pushes>(window: AppWindow | null, channel: Name, ...payload: Pushes[Name]): void {
  if (window && !window.isDestroyed()) window.send(channel, ...payload);
}
