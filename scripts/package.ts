// Makes a folder that runs by itself on this kind of system: built files, the packages that they need, Node.js and a launcher.
import { execFileSync } from 'node:child_process';
import { chmodSync, copyFileSync, cpSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join, relative, resolve } from 'node:path';
import { build } from './build.mjs';

const windows = process.platform === 'win32';
const target = resolve('release', `brindlemark-${process.platform}-${process.arch}`);
const application = join(target, 'application');

rmSync(target, { recursive: true, force: true });
await build({ outputFolder: application, packaged: true });
copyProductionPackages();
writePackageInformation();
writeLauncher();
console.log(`Packaged in ${relative('.', target)}`);

function copyProductionPackages(): void {
  const listed = execFileSync(windows ? 'npm.cmd' : 'npm', ['ls', '--omit=dev', '--all', '--parseable'], { encoding: 'utf8', shell: windows });
  const folders = listed.split(/\r?\n/).filter(folder => folder.includes('node_modules'));
  for (const folder of folders) {
    cpSync(folder, join(application, relative('.', folder)), { recursive: true, filter: path => isNeededAtRunTime(relative(folder, path)) });
  }
}

/** Leaves out what a package was compiled from, and packages inside packages, which are listed themselves. */
function isNeededAtRunTime(path: string): boolean {
  const [first, second, third] = path.split(/[\\/]/);
  if (first === 'node_modules' || first === 'deps' || first === 'src') return false;
  // The language model's runtime brings the files of every system.
  const [, system, processor] = /^bin[\\/]napi-v\d+[\\/](\w+)(?:[\\/](\w+))?/.exec(path) ?? [];
  if (system !== undefined) return system === process.platform && (processor ?? process.arch) === process.arch;
  if (first === 'build') return second === undefined || (second === 'Release' && (third === undefined || third.endsWith('.node')));
  return /^licen[cs]e/i.test(basename(path)) || !/\.(ts|map|md|c|cc|cpp|h|gyp|gypi)$/.test(basename(path));
}

function writePackageInformation(): void {
  const { name, productName, version, type, updateChannel } = JSON.parse(readFileSync('package.json', 'utf8'));
  writeFileSync(join(application, 'package.json'), JSON.stringify({ name, productName, version, type, updateChannel }, null, 2));
}

/** Without the options that the user may have set for other Node.js programs. */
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
