import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { constants } from 'node:os';

const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'];
const PARENT_CHECK_MS = 500;

/**
 * Runs a program to its end and returns its exit code. What would end this process ends the program.
 * @param {string} program
 * @param {string[]} options
 * @param {NodeJS.ProcessEnv} env
 * @returns {Promise<number>}
 */
export async function runProgram(program, options, env = process.env) {
  const child = spawn(program, options, { stdio: 'inherit', env });
  // On Windows the console tells the program itself, and `kill` would leave it no time to end.
  const passOn = signal => process.platform === 'win32' || child.kill(signal);
  for (const signal of SIGNALS) process.on(signal, passOn);
  // The shell that npm starts this in passes no signal on: it is only gone.
  const parent = process.ppid;
  const parentCheck = setInterval(() => {
    if (process.ppid !== parent) child.kill();
  }, PARENT_CHECK_MS);

  const [code, signal] = await once(child, 'exit');
  clearInterval(parentCheck);
  for (const each of SIGNALS) process.off(each, passOn);
  return code ?? 128 + constants.signals[signal];
}
