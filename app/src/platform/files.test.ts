/*
 * Puts both ways of replacing a file through one test: two writes that succeed, then one that must
 * fail without leaving traces.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';

import { replaceFile, replaceLargeFile } from './files.ts';

for (const replace of [replaceFile, replaceLargeFile] as ((path: string, content: any) => unknown)[]) {
  test(`${replace.name} puts a whole file in the place of the old one, or leaves everything as it was`, async t => {
    const parent = mkdtempSync(join(tmpdir(), 'brindlemark-files-'));
    t.after(() => rmSync(parent, { recursive: true }));
    const folder = join(parent, 'new');
    // The folder doesn't exist yet, so the first write has to create it.
    for (const content of ['first', 'second']) await replace(join(folder, 'state.json'), content);
    assert.equal(readFileSync(join(folder, 'state.json'), 'utf8'), 'second');

    mkdirSync(join(folder, 'taken', 'in the way'), { recursive: true });
    // The async wrapper turns what `replaceFile` throws synchronously into a rejection.
    await assert.rejects(async () => replace(join(folder, 'taken'), 'third'));
    // No temporary file is left beside them.
    assert.deepEqual(readdirSync(folder).sort(), ['state.json', 'taken']);
  });
}
