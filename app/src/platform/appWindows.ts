import { spawn } from 'node:child_process';
import { realpathSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import type { DevtoolsConnection } from './devtools.ts';

const HAND_OVER_TIMEOUT_MS = 10_000;

/**
 * Opens windows without tabs and address bar in a browser that runs on the profile folder. Its protocol has no command for
 * them, but a second start hands its command line over to the running browser. Handing it over ourselves saves that start.
 */
export function createAppWindowOpener(browser: DevtoolsConnection, program: string, profileFolder: string, flags: string[]) {
  return async function openAppWindow(url: string): Promise<void> {
    const options = [...flags, `--app=${url}`];
    if (await handOver(join(profileFolder, 'SingletonSocket'), [program, ...options]) || browser.isClosed) return;
    // Should the running browser end at this moment, the second start becomes a browser of its own, which nobody would end.
    // The pipe has it end with this process.
    const launcher = spawn(program, [...options, '--remote-debugging-pipe'], { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] });
    void browser.closed.then(() => launcher.kill());
    await new Promise<void>((resolve, reject) => {
      launcher.once('error', reject);
      launcher.once('spawn', resolve);
    });
  };
}

function handOver(socketFile: string, commandLine: string[]): Promise<boolean> {
  return new Promise(resolve => {
    if (process.platform === 'win32') return resolve(false);
    let path: string;
    try {
      path = realpathSync(socketFile);
    } catch {
      return resolve(false);
    }
    const socket = connect(path);
    const finish = (isTaken: boolean): void => {
      socket.destroy();
      resolve(isTaken);
    };
    // The browser has the request and is only busy. A second start would end it, taking it for one that hangs.
    socket.setTimeout(HAND_OVER_TIMEOUT_MS, () => finish(true));
    socket.on('error', () => finish(false));
    socket.on('close', () => finish(false));
    socket.on('data', answer => finish(answer.toString().startsWith('ACK')));
    socket.end(['START', process.cwd(), ...commandLine].join('\0'));
  });
}
