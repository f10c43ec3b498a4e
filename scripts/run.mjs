// Runs one of the project's tasks (start, demo, test, bench, package) on a machine that may have nothing but Node.js:
// installs the npm packages first when they are missing or out of date. One of them is the Node.js that the tasks run in.
import { spawnSync } from 'node:child_process';
import { accessSync, constants, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { runProgram } from './runProgram.mjs';

const windows = process.platform === 'win32';
process.chdir(fileURLToPath(new URL('..', import.meta.url)));

const [major, minor] = process.versions.node.split('.').map(Number);
if (major < 20 || (major === 20 && minor < 19)) {
  stop(`Brindlemark needs Node.js 20.19 or newer; this is ${process.version}.`);
}
try {
  accessSync('.', constants.W_OK);
} catch {
  stop(`Brindlemark is built in its own folder, and this user may not write there: ${process.cwd()}. Start it from a copy of your own.`);
}
if (!hasWantedPackages()) installPackages();

const [task, ...options] = process.argv.slice(2);
process.exit(await runProgram(findNode(), [join('scripts', `${task}.ts`), ...options]));

function installPackages() {
  console.log('Installing the npm packages…');
  // npm would warn that some packages need a newer Node.js: they get it.
  const options = ['ci', '--include=dev', '--include=optional', '--loglevel=error', '--no-audit', '--no-fund'];
  const { status } = spawnSync(windows ? 'npm.cmd' : 'npm', options, { stdio: 'inherit', shell: windows });
  if (status !== 0) stop('The npm packages could not be installed; the lines above say why.');
}

/** Compares with the list that npm leaves of what it has installed. Packages for other systems are not among them. */
function hasWantedPackages() {
  const installedList = join('node_modules', '.package-lock.json');
  if (!existsSync(installedList)) return false;
  const installed = readJson(installedList).packages;
  return Object.entries(readJson('package-lock.json').packages)
    .every(([folder, { version, optional }]) => folder === '' || (installed[folder] ? installed[folder].version === version : optional));
}

/** The one of the npm packages that fits. Where none starts, as on a Linux without glibc, the one that runs this may do. */
function findNode() {
  const own = Object.keys(readJson('package.json').optionalDependencies)
    .map(name => join('node_modules', name, 'bin', windows ? 'node.exe' : 'node'))
    .find(node => spawnSync(node, ['--version']).status === 0);
  if (own) return own;
  if (process.features.typescript) return process.execPath;
  return stop('Brindlemark\'s own Node.js is missing or does not start on this computer. Delete the folder node_modules and try again, '
    + `or install Node.js 22.18 or newer; this is ${process.version}.`);
}

function readJson(file) {
  return JSON.parse(readFileSync(file, 'utf8'));
}

function stop(message) {
  console.error(message);
  process.exit(1);
}
