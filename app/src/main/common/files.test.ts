import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';

import { createTestFolder } from '../database/assetDb/testDatabase.ts';
import { replaceFile, replaceLargeFile } from './files.ts';

for (const replace of [replaceFile, replaceLargeFile] as ((path: string, content: any) => unknown)[]) {
  test(`${replace.name} puts a whole file in the place of the old one, or leaves everything as it was`, async () => {
    const folder = join(createTestFolder(), 'new');
    for (const content of ['first', 'second']) await replace(join(folder, 'state.json'), content);
    assert.equal(readFileSync(join(folder, 'state.json'), 'utf8'), 'second');

    mkdirSync(join(folder, 'taken', 'in the way'), { recursive: true });
    await assert.rejects(async () => replace(join(folder, 'taken'), 'third'));
    assert.deepEqual(readdirSync(folder).sort(), ['state.json', 'taken']);
  });
}
