import { readFileSync } from 'node:fs';
import { type Socket, connect } from 'node:net';
import { homedir, hostname } from 'node:os';
import { join } from 'node:path';
import { createAnswers } from './answers.ts';

const GREETING_TIMEOUT_MS = 5000;
const COOKIE_PROTOCOL = 'MIT-MAGIC-COOKIE-1';

/** The wire of the X11 protocol: numbered requests, their replies, nothing about windows. */
export interface X11Connection {
  readonly root: number;
  /** Resolves with the whole reply. Rejects when the server refuses the request, for example because a window has gone. */
  ask(opcode: number, detail: number, body: Buffer): Promise<Buffer>;
  /** For requests without a reply. A refusal is dropped: it only means that the window has gone. */
  tell(opcode: number, detail: number, body: Buffer): void;
}

interface AuthorityEntry {
  host: string;
  displayNumber: string;
  protocol: string;
  cookie: Buffer;
}

/** Null when the display cannot be reached or refuses this user. */
export async function connectToDisplay(display: string): Promise<X11Connection | null> {
  const address = /^(?<host>.*):(?<number>\d+)(\.\d+)?$/.exec(display)?.groups as { host: string; number: string } | undefined;
  if (!address) return null;
  const isLocal = address.host === '' || address.host === 'unix';
  const socket = isLocal
    ? connect(`/tmp/.X11-unix/X${address.number}`)
    : connect(6000 + Number(address.number), address.host);
  const root = await greet(socket, readCookie(address.number));
  if (root === null) {
    socket.destroy();
    return null;
  }
  // Windows keep the application running, not this connection.
  socket.unref();
  return exchangeRequests(socket, root);
}

/** Resolves with the root window, null when the server refuses or stays silent. */
function greet(socket: Socket, cookie: Buffer): Promise<number | null> {
  return new Promise(resolve => {
    const name = cookie.length > 0 ? COOKIE_PROTOCOL : '';
    const greeting = Buffer.alloc(12);
    greeting.write('l');
    greeting.writeUInt16LE(11, 2);
    greeting.writeUInt16LE(name.length, 6);
    greeting.writeUInt16LE(cookie.length, 8);

    let received = Buffer.alloc(0);
    const finish = (root: number | null): void => {
      clearTimeout(timer);
      socket.removeAllListeners();
      // A later error is followed by "close", which ends the pending requests.
      socket.on('error', () => {});
      resolve(root);
    };
    const timer = setTimeout(finish, GREETING_TIMEOUT_MS, null);
    socket.on('error', () => finish(null));
    socket.on('close', () => finish(null));
    socket.on('data', chunk => {
      received = Buffer.concat([received, chunk]);
      if (received.length < 8 || received.length < 8 + received.readUInt16LE(6) * 4) return;
      finish(received[0] === 1 ? readRootWindow(received) : null);
    });
    socket.write(Buffer.concat([greeting, pad(Buffer.from(name)), pad(cookie)]));
  });
}

function readRootWindow(setup: Buffer): number {
  const vendorLength = setup.readUInt16LE(24);
  const formatCount = setup[29]!;
  return setup.readUInt32LE(40 + Math.ceil(vendorLength / 4) * 4 + formatCount * 8);
}

function exchangeRequests(socket: Socket, root: number): X11Connection {
  const { ask, settle } = createAnswers<Buffer>(socket);
  let sequence = 0;
  let received = Buffer.alloc(0);

  socket.on('data', chunk => {
    received = Buffer.concat([received, chunk]);
    while (received.length >= 32) {
      const isReply = received[0] === 1;
      const length = isReply ? 32 + received.readUInt32LE(4) * 4 : 32;
      if (received.length < length) return;
      const message = received.subarray(0, length);
      received = received.subarray(length);
      const isError = message[0] === 0;
      if (isReply || isError) settle(message.readUInt16LE(2), isReply ? message : new Error(`error ${message[1]}`));
    }
  });

  function send(opcode: number, detail: number, body: Buffer): number {
    const header = Buffer.alloc(4);
    header.writeUInt8(opcode, 0);
    header.writeUInt8(detail, 1);
    const padded = pad(body);
    header.writeUInt16LE(1 + padded.length / 4, 2);
    socket.write(Buffer.concat([header, padded]));
    sequence = (sequence + 1) % 0x10000;
    return sequence;
  }

  return {
    root,
    ask: (opcode, detail, body) => ask(`X11 request ${opcode}`, () => send(opcode, detail, body)),
    tell: (opcode, detail, body) => {
      if (!socket.destroyed) send(opcode, detail, body);
    },
  };
}

/** The secret that lets this user's programs use the display; empty where the server asks for none. */
function readCookie(displayNumber: string): Buffer {
  const entries: AuthorityEntry[] = [];
  try {
    const file = readFileSync(process.env.XAUTHORITY ?? join(homedir(), '.Xauthority'));
    for (const entry of readAuthorityEntries(file)) entries.push(entry);
  } catch {
    // There is no such file, or it ends within an entry: the entries before that one count.
  }
  const suitable = entries
    .filter(({ protocol, displayNumber: number }) => protocol === COOKIE_PROTOCOL && ['', displayNumber].includes(number));
  // Some sessions write the entry for any host, or keep the name that the computer had before.
  return (suitable.find(entry => entry.host === hostname()) ?? suitable[0])?.cookie ?? Buffer.alloc(0);
}

function* readAuthorityEntries(file: Buffer): Generator<AuthorityEntry> {
  let position = 0;
  const readField = (): Buffer => {
    const start = position + 2;
    position = start + file.readUInt16BE(position);
    return file.subarray(start, position);
  };
  while (position + 2 < file.length) {
    position += 2;
    const [host, displayNumber, protocol, cookie] = [readField(), readField(), readField(), readField()];
    if (position > file.length) return;
    yield { host: host.toString(), displayNumber: displayNumber.toString(), protocol: protocol.toString(), cookie };
  }
}

/** A sequence of 32-bit numbers, the form of most requests. */
export function numbers(...values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 4);
  values.forEach((value, index) => bytes.writeUInt32LE(value >>> 0, index * 4));
  return bytes;
}

function pad(bytes: Buffer): Buffer {
  return Buffer.concat([bytes, Buffer.alloc(-bytes.length & 3)]);
}
