import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';

const root = fileURLToPath(new URL('..', import.meta.url));
const source = join(root, 'app', 'src');
const main = join(source, 'main');

/** SQL that changes something, and files beside the database. */
const WRITES = /\b(INSERT|UPDATE|DELETE|REPLACE INTO|CREATE|ALTER|DROP)\b|from "node:fs/;

test('figures only read: they reach no window, no text and nothing that writes', async () => {
  const modules = await loadWithImports(findModules(join(main, 'figures'))
    // This module is the main process's end of the reading thread.
    .filter(file => !file.endsWith(join('thread', 'client.ts'))));
  const paths = [...modules.keys()].filter(path => !/^app\/src\/(shared|main\/(figures|common|database))\//.test(path));
  assert.deepEqual(paths.sort(), ['app/src/main/addresses.ts', 'app/src/platform/logger.ts', 'app/src/platform/runMode.ts']);
  const writing = [...modules].filter(([, code]) => WRITES.test(code)).map(([path]) => path);
  assert.deepEqual(writing.sort(), [
    // A development run reads other addresses from a file.
    'app/src/main/addresses.ts',
    // It creates temporary views, which only its own connection sees.
    'app/src/main/database/assetDb/disownedRecords.ts',
  ]);
});

test('no two folders import each other', () => {
  const imports = findModules(source).flatMap(file => (
    [...readFileSync(file, 'utf8').matchAll(/(?:from |import\()'(\.[^']+)'/g)]
      .map(([, path]) => ({ file: relative(source, file), from: getFolder(file), to: getFolder(join(file, '..', path!)) }))));
  const mutual = imports.filter(({ from, to }) => from !== to && imports.some(other => other.from === to && other.to === from));
  assert.deepEqual(mutual, []);
});

/** The code of the modules and of all that they import, by path: without types, and without functions that nothing uses. */
async function loadWithImports(entryPoints: string[]): Promise<Map<string, string>> {
  const { outputFiles } = await build({
    entryPoints, absWorkingDir: root, outdir: 'dist', write: false,
    bundle: true, splitting: true, platform: 'node', format: 'esm', packages: 'external',
  });
  // Each module begins with its path.
  return new Map(outputFiles.flatMap(({ text }) => text.split(/^\/\/ (?=app\/)/m).slice(1))
    .map(code => [code.slice(0, code.indexOf('\n')), code]));
}

function findModules(folder: string): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter(file => file.endsWith('.ts') && !file.endsWith('.test.ts'))
    .map(file => join(folder, file));
}

/** The subject that the file belongs to: "platform" or "main/figures". */
function getFolder(file: string): string {
  const [folder, subject] = relative(source, file).split(sep);
  return folder === 'main' ? `main/${subject}` : folder!;
}
