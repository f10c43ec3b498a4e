import { spawn, spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import type { Socket } from 'node:net';
import { delimiter, join } from 'node:path';
import { findBrowser } from '../app/src/platform/browserPath.ts';

/** A program that a task needs on Linux, and the Debian package that brings it. */
type Program = readonly [command: string, debianPackage: string];

const VIRTUAL_DISPLAY: Program[] = [['Xvfb', 'xvfb'], ['openbox', 'openbox']];
const DESKTOP_SERVICES: Program[] = [
  ['dbus-run-session', 'dbus'], ['gnome-keyring-daemon', 'gnome-keyring'], ['dunst', 'dunst'],
];

export function requireBrowser(): void {
  try {
    findBrowser();
  } catch (error) {
    const isChosen = Boolean(process.env.BRINDLEMARK_BROWSER);
    if (isChosen || process.platform !== 'linux' || !installDebianPackages(['chromium'])) stop((error as Error).message);
  }
}

export function requireVirtualDisplay(): void {
  requirePrograms(VIRTUAL_DISPLAY);
}

/** A virtual display, a key ring and a server for notifications. */
export function requireDesktop(): void {
  requirePrograms([...VIRTUAL_DISPLAY, ...DESKTOP_SERVICES]);
}

/** What a program needs in its environment to show its windows. Without a display it gets one that nobody sees. */
export async function useDisplay(): Promise<NodeJS.ProcessEnv> {
  if (process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return {};
  console.log('This computer has no display.');
  requirePrograms(VIRTUAL_DISPLAY);
  const { name } = await startVirtualDisplay();
  console.log(`Brindlemark runs on the virtual display ${name}, which nobody sees.`);
  return { DISPLAY: name };
}

/** Starts a display that nobody sees, with a window manager, and returns its name and how to end both. */
export async function startVirtualDisplay(): Promise<{ name: string; stop: () => void }> {
  const server = await startServer('Xvfb', ['-displayfd', '1', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp']);
  const name = `:${server.address}`;
  // A window that is there before the window manager loses the keyboard to it, for good. It ends with its display.
  await startServer('openbox', ['--startup', 'echo started'], { ...process.env, DISPLAY: name });
  return { name, stop: server.stop };
}

/** Starts a message bus with an unlocked key ring, and returns its address. What the bus starts gets this environment. */
export async function startMessageBus(env: NodeJS.ProcessEnv): Promise<string> {
  const { address } = await startServer('dbus-daemon', ['--session', '--nofork', '--print-address=1'], env);
  // It goes on by itself, and ends with its bus.
  spawnSync('gnome-keyring-daemon', ['--unlock', '--components=secrets'], {
    input: 'test', env: { ...env, DBUS_SESSION_BUS_ADDRESS: address },
  });
  return address;
}

/** Starts a server that ends with this process, and writes a first line, such as its address, when it is ready. */
async function startServer(
  program: string, options: string[], env = process.env,
): Promise<{ address: string; stop: () => void }> {
  const server = spawn(program, options, { stdio: ['ignore', 'pipe', 'ignore'], env });
  const stop = () => void server.kill();
  process.once('exit', stop);
  const output = server.stdout as Socket;
  const address = await new Promise<string>((resolve, reject) => {
    server.once('error', reject);
    server.once('exit', code => reject(new Error(`${program} ended with code ${code}.`)));
    output.once('data', data => resolve(data.toString().trim()));
  });
  // A script that has nothing else to do may end.
  for (const handle of [server, output]) handle.unref();
  return { address, stop };
}

function requirePrograms(programs: Program[]): void {
  const missing = programs.filter(([command]) => !isOnPath(command)).map(([, debianPackage]) => debianPackage);
  if (missing.length > 0 && !installDebianPackages(missing)) {
    stop(`Please install these packages first: ${missing.join(' ')}`);
  }
}

function isOnPath(command: string): boolean {
  return (process.env.PATH ?? '').split(delimiter).some(folder => existsSync(join(folder, command)));
}

/** Installs packages where that is possible without asking for a password. */
function installDebianPackages(packages: string[]): boolean {
  if (!isOnPath('apt-get')) return false;
  const asRoot = process.getuid?.() === 0 ? [] : ['sudo', '-n'];
  if (asRoot.length > 0 && spawnSync('sudo', ['-n', 'true']).status !== 0) return false;
  console.log(`Installing ${packages.join(', ')}…`);
  const run = (...command: string[]) => {
    const [program, ...options] = [...asRoot, ...command];
    return spawnSync(program!, options, { stdio: ['ignore', 'ignore', 'inherit'] }).status === 0;
  };
  run('apt-get', 'update', '-qq');
  return run('env', 'DEBIAN_FRONTEND=noninteractive', 'apt-get', 'install', '-y', '-qq', '--no-install-recommends', ...packages);
}

export function stop(message: string): never {
  console.error(message);
  process.exit(1);
}
