import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { printToPdf } from './printing.ts';
import { setUserDataFolder } from './userData.ts';

const folder = mkdtempSync(join(tmpdir(), 'brindlemark-print-'));
setUserDataFolder(folder);
after(() => rmSync(folder, { recursive: true }));

const listLeftovers = () => readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter(name => name.includes('temporary-'));

function readPageSize(pdf: Buffer): number[] {
  assert.equal(pdf.toString('latin1', 0, 5), '%PDF-');
  const [, box] = /\/MediaBox\s*\[([^\]]+)\]/.exec(pdf.toString('latin1'))!;
  return box!.trim().split(/\s+/).slice(2).map(length => Math.round(Number(length) / 10));
}

test('a document is printed on its paper, runs and loads nothing, and leaves nothing behind', async t => {
  let requests = 0;
  const server = createServer((_, response) => {
    requests += 1;
    response.end();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => server.close());
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const intruders = `<img src="${address}/a.png"><script>document.body.remove(); fetch('${address}')</script>`;

  const [a4, a3] = await Promise.all([
    printToPdf(`<svg viewBox="0 0 4 1"><path d="M0 0h4v1z"/></svg>${intruders}`, { landscape: true, viewport: { width: 1400, height: 900 } }),
    printToPdf(`<style>@page { size: A3 landscape; margin: 12mm }</style><p>A wide table</p>`),
  ]);

  assert.deepEqual(readPageSize(a4), [84, 60]);
  assert.deepEqual(readPageSize(a3), [119, 84]);
  assert.equal(requests, 0);
  assert.deepEqual(listLeftovers(), []);
});

test('a document in parts is one file, in which everything is found where its table says', async () => {
  const pdf = (await printToPdf(['<p>One</p><p style="break-before: page">Two</p>', '<b>Three</b>'])).toString('latin1');
  assert.match(pdf, /\/Type \/Pages \/Count 3 /);
  assert.deepEqual(listLeftovers(), []);
  const offsets = [...pdf.matchAll(/^(\d{10}) 00000 n /gm)].map(([, offset]) => Number(offset));
  offsets.forEach((offset, index) => assert.ok(pdf.startsWith(`${index + 1} 0 obj`, offset), `object ${index + 1}`));
  const references = [...pdf.matchAll(/\/(Parent|Contents|F\d+) (\d+) 0 R/g)].map(([, name, number]) => {
    const [dictionary] = pdf.slice(offsets[Number(number) - 1]).split('>>');
    return `${name!.replace(/\d+/, '')} ${/\/Type \/\w+/.exec(dictionary!)?.[0] ?? 'stream'}`;
  });
  assert.deepEqual([...new Set(references)].sort(), ['Contents stream', 'F /Type /Font', 'Parent /Type /Pages']);
});

test('a failed print says so and leaves nothing behind', async t => {
  process.env.BRINDLEMARK_BROWSER = process.execPath;
  t.after(() => { delete process.env.BRINDLEMARK_BROWSER; });
  await assert.rejects(printToPdf('<p>Never printed</p>'), /browser closed/);
  assert.deepEqual(listLeftovers(), []);
});
