import { getPagesAddress, isOwnPage } from './ownPages.ts';
import { BINDING, wrapBridge } from './pagePort.ts';
import type { Target } from './targets.ts';
import type { AppWindow, MessageSender } from './types.ts';

type RequestHandler = (sender: MessageSender, ...args: unknown[]) => unknown;
type MessageListener = (sender: MessageSender, ...args: unknown[]) => void;

/** A value in a list, or an empty list for `undefined`, which JSON does not know. */
type Packed = [unknown?];

interface PageMessage {
  /** Only requests have one: messages get no answer. */
  id?: number;
  channel: string;
  /** Missing when a text of this process comes back, because the document has no bridge script to take it: see `repair`. */
  args?: Packed[];
}

export interface MessagePort {
  push(channel: string, payload: unknown[]): void;
}

const requestHandlers = new Map<string, { handler: RequestHandler; hasSenderRule: boolean }>();
const messageListeners = new Map<string, MessageListener>();

/**
 * Answers a request of the pages. Only the application's own page files are answered, with `hasSenderRule` the handler
 * itself decides about its sender, in its own words.
 */
export function handleRequest(channel: string, handler: RequestHandler, { hasSenderRule = false } = {}): void {
  requestHandlers.set(channel, { handler, hasSenderRule });
}

/** Hears a message that gets no answer. What other documents than the own page files send is dropped. */
export function handleMessage(channel: string, listener: MessageListener): void {
  messageListeners.set(channel, listener);
}

export async function answerRequest(sender: MessageSender, channel: string, args: unknown[]): Promise<unknown> {
  const request = requestHandlers.get(channel);
  if (!request) throw new Error(`No handler for "${channel}".`);
  if (!request.hasSenderRule && !isOwnPage(sender)) throw new Error('Invalid sender.');
  return await request.handler(sender, ...args);
}

/** Runs the bridge script before each own page file in the window, and connects it with the handlers. */
export async function connectBridge(target: Target, window: AppWindow, bridge: string): Promise<MessagePort> {
  const { id: mainFrameId, page } = target;
  const urlOfFrame = new Map([[mainFrameId, target.url]]);
  const frameOfContext = new Map<number, string>();
  const bridgeScript = wrapBridge(bridge, getPagesAddress());
  const repaired = new Set<number>();
  let pageContext: number | null = null;

  page.on('Page.frameNavigated', ({ frame }) => { urlOfFrame.set(frame.id, frame.url); });
  page.on('Runtime.executionContextCreated', ({ context }) => {
    const { frameId, isDefault } = context.auxData;
    if (!isDefault) return;
    frameOfContext.set(context.id, frameId);
    if (frameId === mainFrameId) pageContext = context.id;
  });
  page.on('Runtime.executionContextDestroyed', ({ executionContextId }) => forgetContext(executionContextId));
  page.on('Runtime.executionContextsCleared', () => [...frameOfContext.keys()].forEach(forgetContext));
  page.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    const frameId = frameOfContext.get(executionContextId) ?? '';
    const frame = { isMain: frameId === mainFrameId, url: urlOfFrame.get(frameId) ?? '' };
    if (name === BINDING) void receive(executionContextId, { window, frame }, payload);
  });

  function forgetContext(contextId: number): void {
    frameOfContext.delete(contextId);
    repaired.delete(contextId);
    if (pageContext === contextId) pageContext = null;
  }

  async function receive(contextId: number, sender: MessageSender, payload: string): Promise<void> {
    const { id, channel, args } = JSON.parse(payload) as PageMessage;
    if (!args) return repair(contextId, payload);
    const values = args.map(unpack);
    if (id === undefined) {
      if (isOwnPage(sender)) messageListeners.get(channel)?.(sender, ...values);
      return;
    }
    const answer = await answerRequest(sender, channel, values).then(
      value => JSON.stringify({ id, value: pack(value) }),
    ).catch((error: unknown) => JSON.stringify({ id, error: error instanceof Error ? error.message : String(error) }));
    deliver(contextId, answer);
  }

  /** A document that was just being loaded when the bridge script was registered can be without it. */
  function repair(contextId: number, text: string): void {
    if (!repaired.has(contextId)) evaluate(contextId, bridgeScript);
    repaired.add(contextId);
    deliver(contextId, text);
  }

  function deliver(contextId: number, text: string): void {
    // As a part of the expression a long text arrives several times sooner than as an argument.
    evaluate(contextId, `globalThis[${JSON.stringify(BINDING)}]?.(${JSON.stringify(text)})`);
  }

  function evaluate(contextId: number, expression: string): void {
    // The page may have gone meanwhile.
    page.send('Runtime.evaluate', { expression, contextId, silent: true }).catch(() => {});
  }

  await Promise.all([
    page.send('Runtime.enable'),
    page.send('Runtime.addBinding', { name: BINDING }),
    page.send('Page.addScriptToEvaluateOnNewDocument', { source: bridgeScript, runImmediately: true }),
  ]);
  return {
    push: (channel, payload) => {
      if (pageContext !== null) deliver(pageContext, JSON.stringify({ channel, payload: payload.map(pack) }));
    },
  };
}

function pack(value: unknown): Packed {
  return value === undefined ? [] : [value];
}

function unpack(packed: Packed): unknown {
  return packed[0];
}
