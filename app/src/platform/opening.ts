import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { access } from 'node:fs/promises';
import { dirname, win32 } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { redactUrl } from './logger.ts';

const OPENABLE_PROTOCOLS = ['http:', 'https:', 'mailto:'];
// Some openers stay for as long as the program they have started.
const REFUSAL_TIMEOUT_MS = 5000;

/** Opens a web page or a new mail in the user's own program for it. */
export async function openExternal(url: string): Promise<void> {
  if (!URL.canParse(url) || !OPENABLE_PROTOCOLS.includes(new URL(url).protocol)) {
    throw new Error(`Only web and mail addresses can be opened: ${redactUrl(url)}`);
  }
  await openWithSystem(new URL(url).href);
}

/** Opens a file with the program that the user has chosen for its kind. */
export async function openPath(path: string): Promise<void> {
  await access(path);
  await openWithSystem(path);
}

/** Shows the file, selected, in the system's file manager. */
export async function showInFolder(path: string): Promise<void> {
  await access(path);
  if (process.platform === 'darwin') return runOpener('open', ['-R', path]);
  if (process.platform === 'win32') {
    // Explorer's exit code says nothing, and it reads the quotes itself.
    (await start(findWindowsProgram('explorer.exe'), [`/select,"${path}"`], true)).unref();
    return;
  }
  try {
    await runOpener('dbus-send', [
      '--session', '--print-reply', '--dest=org.freedesktop.FileManager1', '/org/freedesktop/FileManager1',
      // A comma would begin the next file of the list.
      'org.freedesktop.FileManager1.ShowItems', `array:string:${pathToFileURL(path).href.replaceAll(',', '%2C')}`, 'string:',
    ]);
  } catch {
    // Not every file manager can select a file.
    await openWithSystem(dirname(path));
  }
}

/** Starts a program that goes on when this one ends. Rejects when the system refuses to start it. */
export async function startDetached(command: string, args: string[] = []): Promise<void> {
  (await start(command, args)).unref();
}

function openWithSystem(target: string): Promise<void> {
  if (process.platform === 'darwin') return runOpener('open', [target]);
  if (process.platform === 'win32') return runOpener(findWindowsProgram('System32', 'rundll32.exe'), ['url.dll,FileProtocolHandler', target]);
  return runOpener('xdg-open', [target]);
}

/** By its whole path: of a bare name, Windows takes what lies in the current folder, such as that of downloads. */
function findWindowsProgram(...path: string[]): string {
  return win32.join(process.env.SystemRoot ?? 'C:\\Windows', ...path);
}

async function runOpener(command: string, args: string[]): Promise<void> {
  const opener = await start(command, args);
  const [exitCode] = await Promise.race([once(opener, 'exit'), sleep(REFUSAL_TIMEOUT_MS, [0], { ref: false })]);
  opener.unref();
  if (exitCode !== 0) throw new Error(`The system could not open it (${command} ended with code ${exitCode}).`);
}

async function start(command: string, args: string[], isQuoted = false): Promise<ChildProcess> {
  const child = spawn(command, args, { detached: true, stdio: 'ignore', windowsVerbatimArguments: isQuoted });
  await once(child, 'spawn');
  return child;
}
