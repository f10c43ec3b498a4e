// How D-Bus writes values: each type is one letter of a signature, and each value begins at a multiple of its alignment.
const ALIGNMENTS: Record<string, number> = { y: 1, g: 1, v: 1, '(': 8, '{': 8 };
const DEFAULT_ALIGNMENT = 4;

/** A value that brings its own type: "v". */
type Variant = [signature: string, value: unknown];

/** The values one after the other. Lists stand for arrays and structures, a list of pairs for a dictionary. */
export function writeValues(signature: string, values: unknown[]): Buffer {
  const bytes: number[] = [];
  splitSignature(signature).forEach((type, index) => write(type, values[index]));
  return Buffer.from(bytes);

  function write(type: string, value: any): void {
    align(type);
    switch (type.charAt(0)) {
      case 'y': return void bytes.push(value);
      case 'b': case 'u': case 'i': return writeNumber(Number(value));
      case 's': case 'o': {
        const text = Buffer.from(value);
        writeNumber(text.length);
        return void bytes.push(...text, 0);
      }
      case 'g': return void bytes.push(value.length, ...Buffer.from(value), 0);
      case 'v': return writeVariant(value);
      case 'a': return writeArray(type.slice(1), value);
      default: splitSignature(type.slice(1, -1)).forEach((member, index) => write(member, value[index]));
    }
  }

  function writeVariant([signature, value]: Variant): void {
    write('g', signature);
    write(signature, value);
  }

  function writeArray(type: string, items: unknown[]): void {
    const lengthPosition = bytes.length;
    writeNumber(0);
    align(type);
    const start = bytes.length;
    for (const item of items) write(type, item);
    bytes.splice(lengthPosition, 4, ...toBytes(bytes.length - start));
  }

  function writeNumber(value: number): void {
    bytes.push(...toBytes(value));
  }

  function align(type: string): void {
    while (bytes.length % getAlignment(type) > 0) bytes.push(0);
  }
}

/** Reads what `writeValues` writes. The bytes begin where the message is aligned. */
export function readValues(signature: string, bytes: Buffer, start = 0): { values: any[]; end: number } {
  let position = start;
  const values = splitSignature(signature).map(read);
  return { values, end: position };

  function read(type: string): unknown {
    align(type);
    switch (type.charAt(0)) {
      case 'y': return bytes[position++];
      case 'u': return readNumber();
      case 'b': return readNumber() === 1;
      case 'i': return readNumber() | 0;
      case 's': case 'o': return readText(readNumber());
      case 'g': return readText(bytes[position++]!);
      case 'v': return read(read('g') as string);
      case 'a': {
        const length = readNumber();
        align(type.slice(1));
        const end = position + length;
        const items: unknown[] = [];
        while (position < end) items.push(read(type.slice(1)));
        return items;
      }
      case '(': case '{': return splitSignature(type.slice(1, -1)).map(read);
      default: throw new Error(`D-Bus type "${type}" is not known here`);
    }
  }

  function readNumber(): number {
    position += 4;
    return bytes.readUInt32LE(position - 4);
  }

  function readText(length: number): string {
    position += length + 1;
    return bytes.toString('utf8', position - length - 1, position - 1);
  }

  function align(type: string): void {
    position = Math.ceil(position / getAlignment(type)) * getAlignment(type);
  }
}

/** "sa{sv}i" holds three types: "s", "a{sv}", "i". */
function splitSignature(signature: string): string[] {
  const types: string[] = [];
  let depth = 0;
  let type = '';
  for (const letter of signature) {
    type += letter;
    if ('({'.includes(letter)) depth += 1;
    if (')}'.includes(letter)) depth -= 1;
    if (depth > 0 || letter === 'a') continue;
    types.push(type);
    type = '';
  }
  return types;
}

function getAlignment(type: string): number {
  return ALIGNMENTS[type[0]!] ?? DEFAULT_ALIGNMENT;
}

function toBytes(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeInt32LE(value | 0);
  return bytes;
}
