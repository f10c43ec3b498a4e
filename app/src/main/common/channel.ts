import * as platform from '../../platform/index.ts';
import type { AppWindow, MessageSender } from '../../platform/types.ts';
import type { Messages, Pushes, Reply, RequestName } from '../../shared/requests.ts';

/** The arguments are `unknown`: types do not check what a page sends. */
type Handler<Name extends RequestName> = (
  event: MessageSender, ...args: unknown[]
) => Reply<Name> | Promise<Reply<Name>>;

/** Answers a request whose handler first applies the sender rule of its own. */
export function handleRequest<Name extends RequestName>(channel: Name, handler: Handler<Name>): void {
  platform.handleRequest(channel, handler, { hasSenderRule: true });
}

/** Answers a read that every page of the application may ask for. */
export function handleRead<Name extends RequestName>(
  channel: Name, read: (...args: unknown[]) => Reply<Name> | Promise<Reply<Name>>,
): void {
  platform.handleRequest(channel, (_event, ...args) => read(...args));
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
