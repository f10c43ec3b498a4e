import { type X11Connection, numbers } from './x11Connection.ts';

const OPCODES = { getWindowAttributes: 3, internAtom: 16, getProperty: 20 };
const WHOLE_LENGTH = 0xffff;

/** The number that stands for a name in the protocol. */
export async function internAtom(connection: X11Connection, name: string): Promise<number> {
  const length = Buffer.from([name.length, 0, 0, 0]);
  const reply = await connection.ask(OPCODES.internAtom, 0, Buffer.concat([length, Buffer.from(name)]));
  return reply.readUInt32LE(8);
}

/** Empty when the window has no such property or has gone. */
export async function getProperty(connection: X11Connection, window: number, property: number): Promise<Buffer> {
  const reply = await connection.ask(OPCODES.getProperty, 0, numbers(window, property, 0, 0, WHOLE_LENGTH)).catch(() => null);
  if (!reply) return Buffer.alloc(0);
  const unitBytes = reply[1]! / 8;
  return reply.subarray(32, 32 + reply.readUInt32LE(16) * unitBytes);
}

/** Null when the window has gone. */
export async function isMapped(connection: X11Connection, window: number): Promise<boolean | null> {
  const attributes = await connection.ask(OPCODES.getWindowAttributes, 0, numbers(window)).catch(() => null);
  return attributes && attributes[26] !== 0;
}

export function readNumbers(bytes: Buffer): number[] {
  return Array.from({ length: Math.floor(bytes.length / 4) }, (_, index) => bytes.readUInt32LE(index * 4));
}
