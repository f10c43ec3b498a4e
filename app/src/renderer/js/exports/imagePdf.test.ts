/*
 * Checks the PDF writer by reading its own output back: each offset in the table must lead to the
 * object it names, and each stated stream length must fit its stream.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildImagePdf } from './imagePdf.ts';

test('every offset of the PDF leads to what it names, and the page has the shape of the picture', () => {
  // The bytes 0x0a and 0x80 are a line break and one that UTF-8 would write as two, so a JPEG
  // handled as text would come out changed.
  const jpeg = Uint8Array.of(0xff, 0xd8, 0x0a, 0x80, 0xff, 0xd9);
  // Latin-1 turns each byte into one character, so places in the string are byte offsets.
  const file = Buffer.from(buildImagePdf(jpeg, 3200, 1200)).toString('latin1');
  const offsets = [...file.matchAll(/^(\d{10}) 00000 n $/gm)].map(match => Number(match[1]));
  assert.deepEqual(offsets.map(offset => file.slice(offset, offset + 7)), [1, 2, 3, 4, 5].map(number => `${number} 0 obj`));
  const tableOffset = Number(/startxref\n(\d+)\n%%EOF$/.exec(file)![1]);
  assert.equal(file.slice(tableOffset, tableOffset + 9), 'xref\n0 6\n');
  assert.match(file, /\/MediaBox \[0 0 842 316\]/);
  assert.ok(file.includes(`/Length 6 >>\nstream\n${Buffer.from(jpeg).toString('latin1')}\nendstream`));
  const [, length, content] = /<< \/Length (\d+) >>\nstream\n(q\n.*Q\n)endstream/s.exec(file)!;
  assert.equal(content!.length, Number(length));
});
