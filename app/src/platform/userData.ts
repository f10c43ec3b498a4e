import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { readDevelopmentArgument } from './commandLine.ts';

let chosenFolder: string | null = null;

/** The folder that holds everything this user's application keeps between starts. */
export function getUserDataFolder(): string {
  return chosenFolder ?? getDevelopmentFolder() ?? defaultUserDataFolder();
}

export function setUserDataFolder(folder: string): void {
  chosenFolder = resolve(folder);
}

function getDevelopmentFolder(): string | null {
  const folder = readDevelopmentArgument('user-data-dir');
  return folder && resolve(folder);
}

function defaultUserDataFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support', 'Brindlemark');
  if (process.platform === 'win32') {
    return join(process.env.APPDATA ?? join(homedir(), 'AppData', 'Roaming'), 'Brindlemark');
  }
  return join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'Brindlemark');
}
