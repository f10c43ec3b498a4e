const [ROOT, PAGES] = [1, 2];

/** Joins documents that the browser has printed: it writes plain objects, and a table of where they begin. */
export function joinPdfs(documents: Buffer[]): Buffer {
  // An object's number is its place; there is none with the number 0.
  const objects = ['', `<</Type /Catalog /Pages ${PAGES} 0 R>>`, ''];
  const parts: number[] = [];
  let pageCount = 0;
  for (const text of documents.map(document => document.toString('latin1'))) {
    const shift = objects.length - 1;
    const own = readObjects(text).map(object => shiftReferences(object, shift));
    const pages = readNumber(own[readNumber(text, /\/Root (\d+) 0 R/)]!, /\/Pages (\d+) 0 R/);
    parts.push(pages);
    pageCount += readNumber(own[pages - shift]!, /\/Count (\d+)/);
    own[pages - shift] = own[pages - shift]!.replace('<<', `<</Parent ${PAGES} 0 R\n`);
    objects.push(...own.slice(1));
  }
  objects[PAGES] = `<</Type /Pages /Count ${pageCount} /Kids [${parts.map(pages => `${pages} 0 R`).join(' ')}]>>`;
  return writeObjects(objects);
}

/** The document's objects, each at the place of its number. */
function readObjects(text: string): string[] {
  const tableStart = readNumber(text, /startxref\s+(\d+)\s+%%EOF\s*$/);
  const offsets = [...text.slice(tableStart).matchAll(/^(\d{10}) \d{5} [nf]/gm)].map(([, offset]) => Number(offset));
  const ends = [...offsets, tableStart].sort((one, other) => one - other);
  return offsets.map(offset => {
    const object = text.slice(offset, ends.find(end => end > offset));
    return object.slice(object.indexOf('obj') + 3, object.lastIndexOf('endobj')).trim();
  });
}

/** References stand before the object's stream, which holds data: what looks like a reference there is none. */
function shiftReferences(object: string, shift: number): string {
  const [end] = [...object.matchAll(/>>\s*stream\r?\n/g)].map(({ index }) => index);
  const shifted = object.slice(0, end).replace(/\b\d+(?= 0 R\b)/g, number => String(Number(number) + shift));
  return end === undefined ? shifted : shifted + object.slice(end);
}

function readNumber(text: string, pattern: RegExp): number {
  const [, number] = pattern.exec(text) ?? [];
  if (number === undefined) throw new Error('The printed document has an unknown form.');
  return Number(number);
}

function writeObjects(objects: string[]): Buffer {
  const parts = ['%PDF-1.4\n%\xd3\xeb\xe9\xe1\n'];
  let length = parts[0]!.length;
  const offsets = objects.slice(1).map((object, index) => {
    const offset = length;
    const part = `${index + 1} 0 obj\n${object}\nendobj\n`;
    parts.push(part);
    length += part.length;
    return offset;
  });
  const table = offsets.map(offset => `${String(offset).padStart(10, '0')} 00000 n \n`).join('');
  parts.push(
    `xref\n0 ${objects.length}\n0000000000 65535 f \n${table}`,
    `trailer\n<</Size ${objects.length} /Root ${ROOT} 0 R>>\nstartxref\n${length}\n%%EOF\n`,
  );
  return Buffer.from(parts.join(''), 'latin1');
}
