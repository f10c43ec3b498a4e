// Runs one of the project's tasks (start, demo, test, bench, package) on a machine that may have nothing but Node.js:
// installs the npm packages first when they are missing or out of date.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));
process.chdir(root);

const [major, minor] = process.versions.node.split('.').map(Number);
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(`Brindlemark needs Node.js 20.19 or newer; this is ${process.version}.`);
  process.exit(1);
}
installPackages();

const [task, ...options] = process.argv.slice(2);
process.argv.splice(2, process.argv.length, ...options);
const { register } = await import('tsx/esm/api');
register();
await import(`./${task}.ts`);

function installPackages() {
  if (hasWantedPackages() && canOpenDatabases()) return;
  console.log('Installing the npm packages…');
  const windows = process.platform === 'win32';
  const { status } = spawnSync(windows ? 'npm.cmd' : 'npm', ['ci', '--include=dev', '--no-audit', '--no-fund'], {
    stdio: 'inherit',
    shell: windows,
    // The package onnxruntime-node would else fetch files for graphics cards, which nothing here uses.
    env: { ...process.env, ONNXRUNTIME_NODE_INSTALL: 'skip' },
  });
  if (status !== 0) {
    console.error('The npm packages could not be installed; the lines above say why.');
    process.exit(1);
  }
}

/** Compares with the list that npm leaves of what it has installed. Packages for other systems are not among them. */
function hasWantedPackages() {
  const installedList = join(root, 'node_modules', '.package-lock.json');
  if (!existsSync(installedList)) return false;
  const installed = readPackages(installedList);
  return Object.entries(readPackages(join(root, 'package-lock.json')))
    .every(([folder, { version, optional }]) => folder === '' || (installed[folder] ? installed[folder].version === version : optional));
}

/** False after a change of Node.js: better-sqlite3 is compiled for one of its major versions. */
function canOpenDatabases() {
  try {
    const Database = createRequire(import.meta.url)('better-sqlite3');
    new Database(':memory:').close();
    return true;
  } catch {
    return false;
  }
}

function readPackages(lockFile) {
  return JSON.parse(readFileSync(lockFile, 'utf8')).packages;
}
