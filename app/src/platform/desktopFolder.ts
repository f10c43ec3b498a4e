import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

/** The folder whose files lie on the user's desktop. */
export function getDesktopFolder(): string {
  return (process.platform === 'linux' && readConfiguredFolder()) || join(homedir(), 'Desktop');
}

/** On Linux the desktop folder has a name in the user's language, which this file tells. */
function readConfiguredFolder(): string | null {
  const file = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'user-dirs.dirs');
  try {
    const [, folder] = /^XDG_DESKTOP_DIR="(.+)"$/m.exec(readFileSync(file, 'utf8')) ?? [];
    return folder?.replace(/^\$HOME/, homedir()) ?? null;
  } catch {
    return null;
  }
}
