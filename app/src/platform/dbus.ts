import { type Socket, connect } from 'node:net';
import { createAnswers } from './answers.ts';
import { readValues, writeValues } from './dbusValues.ts';

const SIGN_IN_TIMEOUT_MS = 5000;
const HEADER = 'yyyyuua(yv)';
const LITTLE_ENDIAN = 'l'.charCodeAt(0);
const TYPES = { call: 1, answer: 2, error: 3, signal: 4 };
const FIELDS = { path: 1, interface: 2, member: 3, answeredSerial: 5, destination: 6, signature: 8 };

/** An object of another program on the session bus. */
export interface BusObject {
  destination: string;
  path: string;
  interface: string;
}

export interface SessionBus {
  readonly isClosed: boolean;
  /** Resolves with the values of the answer. */
  call(object: BusObject, member: string, signature?: string, values?: unknown[]): Promise<any[]>;
  /** Hears the object's signals from now on. */
  listen(object: BusObject, listener: (member: string, values: any[]) => void): Promise<void>;
}

const BUS: BusObject = {
  destination: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus',
};

/** The connection of this user's programs with each other. Rejects where there is none. */
export async function connectToSessionBus(): Promise<SessionBus> {
  const socket = connect(findSocket(process.env));
  await signIn(socket);
  // Windows keep the application running, not this connection.
  socket.unref();
  const bus = exchangeMessages(socket);
  await bus.call(BUS, 'Hello');
  return bus;
}

function findSocket({ DBUS_SESSION_BUS_ADDRESS: addresses = '', XDG_RUNTIME_DIR: folder }: NodeJS.ProcessEnv): string {
  const [, kind, path] = /unix:(?:[^;]*,)?(path|abstract)=([^,;]+)/.exec(addresses) ?? [];
  if (path !== undefined) return (kind === 'abstract' ? '\0' : '') + decodeURIComponent(path);
  if (folder) return `${folder}/bus`;
  throw new Error('There is no session bus');
}

/** The bus knows the user by the socket, and wants to hear the same from the program. */
function signIn(socket: Socket): Promise<void> {
  return new Promise((resolve, reject) => {
    const finish = (error?: Error): void => {
      clearTimeout(timer);
      socket.removeAllListeners();
      // A later error is followed by "close", which ends the pending calls.
      socket.on('error', () => {});
      if (!error) return resolve();
      socket.destroy();
      reject(error);
    };
    const timer = setTimeout(() => finish(new Error('The session bus does not answer')), SIGN_IN_TIMEOUT_MS);
    socket.on('error', finish);
    socket.on('close', () => finish(new Error('The session bus has closed the connection')));
    socket.once('data', answer => {
      if (!answer.toString().startsWith('OK')) return finish(new Error('The session bus refuses this user'));
      socket.write('BEGIN\r\n');
      finish();
    });
    socket.write(`\0AUTH EXTERNAL ${Buffer.from(String(process.getuid?.())).toString('hex')}\r\n`);
  });
}

function exchangeMessages(socket: Socket): SessionBus {
  const { ask, settle } = createAnswers<any[]>(socket);
  const listeners: { path: string; interface: string; listener: (member: string, values: any[]) => void }[] = [];
  let lastSerial = 0;
  let received = Buffer.alloc(0);

  socket.on('data', chunk => {
    received = Buffer.concat([received, chunk]);
    for (let length = measureMessage(received); length > 0 && length <= received.length; length = measureMessage(received)) {
      receive(received.subarray(0, length));
      received = received.subarray(length);
    }
  });

  function receive(message: Buffer): void {
    try {
      read(message);
    } catch {
      // Any program may send what can't be understood here.
    }
  }

  function read(message: Buffer): void {
    const { values: [, type, , , , , fields], end } = readValues(HEADER, message);
    const readField = (field: number): any => fields.find(([code]: [number]) => code === field)?.[1];
    const readBody = (): any[] => readValues(readField(FIELDS.signature) ?? '', message, Math.ceil(end / 8) * 8).values;
    if (type === TYPES.answer) settle(readField(FIELDS.answeredSerial), readBody());
    if (type === TYPES.error) settle(readField(FIELDS.answeredSerial), new Error(readBody()[0]));
    if (type !== TYPES.signal) return;
    const heard = listeners.filter(entry => entry.path === readField(FIELDS.path) && entry.interface === readField(FIELDS.interface));
    // Later than an answer that has come in the same bytes: it can hold the number by which the listener knows the signal.
    for (const { listener } of heard) setImmediate(listener, readField(FIELDS.member), readBody());
  }

  function call(object: BusObject, member: string, signature = '', values: unknown[] = []): Promise<any[]> {
    return ask(`D-Bus ${member}`, () => {
      lastSerial += 1;
      socket.write(writeCall(lastSerial, object, member, signature, values));
      return lastSerial;
    });
  }

  return {
    get isClosed() { return socket.destroyed; },
    call,
    listen: async ({ destination, path, interface: name }, listener) => {
      listeners.push({ path, interface: name, listener });
      await call(BUS, 'AddMatch', 's', [`type='signal',sender='${destination}',path='${path}',interface='${name}'`]);
    },
  };
}

function writeCall(serial: number, object: BusObject, member: string, signature: string, values: unknown[]): Buffer {
  const body = writeValues(signature, values);
  const fields = [
    [FIELDS.path, ['o', object.path]],
    [FIELDS.interface, ['s', object.interface]],
    [FIELDS.member, ['s', member]],
    [FIELDS.destination, ['s', object.destination]],
    ...(signature === '' ? [] : [[FIELDS.signature, ['g', signature]]]),
  ];
  const header = writeValues(HEADER, [LITTLE_ENDIAN, TYPES.call, 0, 1, body.length, serial, fields]);
  return Buffer.concat([header, Buffer.alloc(-header.length & 7), body]);
}

/** The length of the message that the bytes begin with; 0 while too few have come to tell. */
function measureMessage(bytes: Buffer): number {
  if (bytes.length < 16) return 0;
  const headerLength = 16 + bytes.readUInt32LE(12);
  return Math.ceil(headerLength / 8) * 8 + bytes.readUInt32LE(4);
}
