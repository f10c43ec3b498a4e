import type { ChildProcess } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { waitAtMost } from './patience.ts';

// Longer than any command needs that doesn't wait for a site or a script.
const COMMAND_TIMEOUT_MS = 60_000;

type Params = Record<string, unknown>;
/** Results and events of the protocol: plain data, described by its documentation only. */
type ProtocolData = any;
type EventListener = (params: ProtocolData) => void;

/** The browser's own connection, or the one to a page in it. */
export interface DevtoolsSession {
  /** Empty for the browser's own. */
  readonly id: string;
  readonly isClosed: boolean;
  /** Resolves when the page or the browser has gone. */
  readonly closed: Promise<void>;
  /** Without a limit (`timeoutMs` 0) the command waits as long as its page lives. */
  send<T = ProtocolData>(method: string, params?: Params, timeoutMs?: number): Promise<T>;
  /** Register before the command that causes the event. Returns the function that removes the listener. */
  on(event: string, listener: EventListener): () => void;
}

export interface DevtoolsConnection extends DevtoolsSession {
  /** The connection to a target that `Target.attachToTarget` or `Target.attachedToTarget` named. */
  getSession(sessionId: string): DevtoolsSession;
}

interface PendingCommand {
  method: string;
  sessionId: string;
  endWait(): void;
  resolve(result: ProtocolData): void;
  reject(error: Error): void;
}

interface SessionEntry {
  session: DevtoolsSession;
  listeners: Map<string, Set<EventListener>>;
  /** A crashed page stays attached and answers nothing until it loads another document. */
  isCrashed: boolean;
  end(): void;
}

/** For a browser that was started with `--remote-debugging-pipe` and the file descriptors 3 and 4 as pipes. */
export function connectToBrowser(browser: ChildProcess): DevtoolsConnection {
  const input = browser.stdio[3] as Writable;
  const output = browser.stdio[4] as Readable;
  const pending = new Map<number, PendingCommand>();
  const sessions = new Map<string, SessionEntry>();
  let lastId = 0;

  const root = openSession('');
  const connection: DevtoolsConnection = Object.assign(Object.create(root.session) as DevtoolsSession, {
    getSession: (sessionId: string) => (sessions.get(sessionId) ?? openSession(sessionId)).session,
  });

  output.on('data', splitMessages(text => receive(JSON.parse(text) as ProtocolData)));
  for (const stream of [input, output]) {
    stream.on('error', endAll);
    stream.on('close', endAll);
  }
  browser.on('exit', endAll);
  browser.on('error', endAll);
  return connection;

  function openSession(id: string): SessionEntry {
    const listeners: SessionEntry['listeners'] = new Map();
    let isClosed = false;
    let announceEnd = (): void => {};
    const closed = new Promise<void>(resolve => { announceEnd = resolve; });
    const session: DevtoolsSession = {
      id,
      closed,
      get isClosed() { return isClosed; },
      send: (method, params = {}, timeoutMs = COMMAND_TIMEOUT_MS) => {
        if (isClosed) return Promise.reject(new Error(`${method}: ${id ? 'page' : 'browser'} closed`));
        if (entry.isCrashed && method !== 'Page.navigate') return Promise.reject(new Error(`${method}: page crashed`));
        return sendCommand(method, params, id, timeoutMs);
      },
      on: (event, listener) => {
        const known = listeners.get(event) ?? new Set();
        listeners.set(event, known.add(listener));
        return () => { known.delete(listener); };
      },
    };
    const entry: SessionEntry = { session, listeners, isCrashed: false, end: () => { isClosed = true; announceEnd(); } };
    sessions.set(id, entry);
    return entry;
  }

  function sendCommand<T>(method: string, params: Params, sessionId: string, timeoutMs: number): Promise<T> {
    const id = ++lastId;
    return new Promise<T>((resolve, reject) => {
      const endWait = timeoutMs > 0 ? waitAtMost(timeoutMs, () => fail(id, 'no answer')) : () => {};
      pending.set(id, { method, sessionId, endWait, resolve, reject });
      input.write(`${JSON.stringify({ id, method, params, ...(sessionId && { sessionId }) })}\0`);
    });
  }

  function receive(message: ProtocolData): void {
    if (message.id !== undefined) {
      if (message.error) fail(message.id, message.error.message);
      else take(message.id)?.resolve(message.result);
      return;
    }
    const entry = sessions.get(message.sessionId ?? '');
    if (entry && message.method === 'Inspector.targetCrashed') entry.isCrashed = true;
    if (entry && message.method === 'Inspector.targetReloadedAfterCrash') entry.isCrashed = false;
    for (const listener of [...entry?.listeners.get(message.method) ?? []]) listener(message.params);
    if (message.method === 'Inspector.targetCrashed') failCommands(message.sessionId, 'page crashed');
    if (message.method === 'Target.detachedFromTarget') endSession(message.params.sessionId, 'page closed');
  }

  function take(id: number): PendingCommand | undefined {
    const command = pending.get(id);
    command?.endWait();
    pending.delete(id);
    return command;
  }

  function fail(id: number, reason: string): void {
    const command = take(id);
    command?.reject(new Error(`${command.method}: ${reason}`));
  }

  function failCommands(sessionId: string, reason: string): void {
    for (const [id, command] of [...pending]) {
      if (command.sessionId === sessionId) fail(id, reason);
    }
  }

  function endSession(sessionId: string, reason: string): void {
    const entry = sessions.get(sessionId);
    sessions.delete(sessionId);
    failCommands(sessionId, reason);
    entry?.end();
  }

  function endAll(): void {
    for (const sessionId of [...sessions.keys()]) endSession(sessionId, 'browser closed');
  }
}

/** Messages end in a NUL byte; a long one arrives in many pieces. */
function splitMessages(receive: (text: string) => void): (chunk: Buffer) => void {
  let pieces: Buffer[] = [];
  return chunk => {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      pieces.push(chunk.subarray(start, end));
      const text = Buffer.concat(pieces).toString('utf8');
      pieces = [];
      start = end + 1;
      receive(text);
    }
    if (start < chunk.length) pieces.push(chunk.subarray(start));
  };
}
