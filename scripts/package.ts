// Makes a folder that runs by itself on this kind of system: built files, the packages that they need, Node.js and a launcher.
import { chmodSync, copyFileSync, cpSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join, relative, resolve } from 'node:path';
import { build as bundle } from 'esbuild';
import { build } from './build.mjs';
import { stop } from './system.ts';

const windows = process.platform === 'win32';
const target = resolve('release', `brindlemark-${process.platform}-${process.arch}`);
const application = join(target, 'application');

// Another one may need libraries that only this computer has.
if (!process.execPath.startsWith(realpathSync('node_modules'))) {
  stop('Packaging needs the Node.js of the npm packages, which is missing or does not start on this computer.');
}
rmSync(target, { recursive: true, force: true });
await build({ outputFolder: application, packaged: true });
await copyLoadedPackages();
writePackageInformation();
writeLauncher();
writeMissingLicenses();
console.log(`Packaged. To start it: ${join(relative('.', target), windows ? 'Brindlemark.cmd' : 'brindlemark')}`);

/** Copies the packages that the built files load, without those that are needed only for an installation. */
async function copyLoadedPackages(): Promise<void> {
  const { dependencies } = JSON.parse(readFileSync('package.json', 'utf8'));
  const { metafile } = await bundle({
    stdin: { contents: Object.keys(dependencies).map(name => `import '${name}';`).join('\n'), resolveDir: '.' },
    bundle: true, write: false, metafile: true, platform: 'node', loader: { '.node': 'empty' }, logLevel: 'error',
  });
  const folders = Object.keys(metafile.inputs).flatMap(file => /^.*node_modules\/(?:@[^/]+\/)?[^/]+/.exec(file)?.[0] ?? []);
  for (const folder of new Set(folders)) {
    cpSync(folder, join(application, folder), { recursive: true, filter: path => isNeededAtRunTime(relative(folder, path)) });
  }
}

/** Leaves out what a package was compiled from or installed with, and packages inside packages, which are listed themselves. */
function isNeededAtRunTime(path: string): boolean {
  const [first, second] = path.split(/[\\/]/);
  if (['node_modules', 'deps', 'src', 'script', 'test'].includes(first!)) return false;
  // The database and the language model's runtime bring the files of every system.
  if (first === 'prebuilds' && second) return second === `${process.platform}-${process.arch}.node`;
  const [, system, processor] = /^bin[\\/]napi-v\d+[\\/](\w+)(?:[\\/](\w+))?/.exec(path) ?? [];
  if (system !== undefined) return system === process.platform && (processor ?? process.arch) === process.arch;
  return /^licen[cs]e/i.test(basename(path)) || !/\.(ts|map|md|c|cc|cpp|h|gyp|gypi)$/.test(basename(path));
}

function writePackageInformation(): void {
  const { name, productName, version, type, updateChannel } = JSON.parse(readFileSync('package.json', 'utf8'));
  writeFileSync(join(application, 'package.json'), JSON.stringify({ name, productName, version, type, updateChannel }, null, 2));
}

/** The launcher takes away the options (NODE_OPTIONS) that the user may have set for other Node.js programs. */
function writeLauncher(): void {
  const node = windows ? 'node.exe' : 'node';
  copyFileSync(process.execPath, join(target, node));
  if (windows) {
    writeFileSync(join(target, 'Brindlemark.cmd'), '@set NODE_OPTIONS=\r\n@start "" /b "%~dp0node.exe" "%~dp0application\\main.cjs"\r\n');
    return;
  }
  const launcher = join(target, 'brindlemark');
  writeFileSync(launcher, '#!/bin/sh\nunset NODE_OPTIONS\nhere=$(dirname "$(readlink -f "$0")")\nexec "$here/node" "$here/application/main.cjs"\n');
  chmodSync(launcher, 0o755);
  chmodSync(join(target, node), 0o755);
}

/** Node.js for Windows and the language model's runtime come from npm without theirs. */
function writeMissingLicenses(): void {
  for (const name of ['node', 'onnxruntime']) copyFileSync(join('scripts', `${name}-license.txt`), join(target, `${name}-license.txt`));
}
