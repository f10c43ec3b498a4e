import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, readlinkSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, hostname } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { isDeepStrictEqual } from 'node:util';
import { replaceFile } from './files.ts';
import { getUserDataFolder } from './userData.ts';

const PLACEHOLDER_FILE = 'window.html';

const LEFTOVER_END_MS = 5000;
const LOCK_FILES = ['SingletonLock', 'SingletonSocket', 'SingletonCookie'];
const ALLOWED = 1;
const BLOCKED = 2;
const ENGLISH = 'en-US,en';

type Preferences = Record<string, unknown>;

const QUIET_PREFERENCES = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  translate: { enabled: false },
  // Also the history of what was typed into forms, such as user names.
  autofill: { profile_enabled: false, credit_card_enabled: false },
};

const OWN_PREFERENCES = {
  ...QUIET_PREFERENCES,
  download: { prompt_for_download: true },
  // Until the browser has judged a download as safe, the file doesn't have the chosen name, which `heldFile.ts` reads.
  safebrowsing: { enabled: false },
  // In a window without toolbar, the browser's notice of a download would lie on the page.
  download_bubble: { partial_view_enabled: false },
  // Else the window asks whether the page may save a second file without a new click.
  profile: { ...QUIET_PREFERENCES.profile, default_content_setting_values: { automatic_downloads: ALLOWED } },
};

const SITE_PREFERENCES = {
  ...QUIET_PREFERENCES,
  // Else sites show their pages in the computer's language, and we know much in them in English only. Profiles have stored
  // `selected_languages`, out of which the browser makes `accept_languages`: both are set.
  intl: { accept_languages: ENGLISH, selected_languages: ENGLISH },
  // Keeps the cookies that have no expiry date: without them many sites are signed out after every start.
  session: { restore_on_startup: 1 },
  // Else a page that a site names with "http" comes in the clear, as soon as somebody on the way cuts its encrypted connection off.
  https_only_mode_enabled: true,
  // The print dialog halts its page until somebody closes it, and nobody sees the dialog of a hidden window.
  printing: { enabled: false },
  // For these addresses the browser starts the user's mail program without asking, also for a hidden window.
  policy: { url_blocklist: ['mailto:*', 'news:*', 'snews:*'] },
  profile: {
    ...QUIET_PREFERENCES.profile,
    default_content_setting_values: {
      notifications: BLOCKED,
      geolocation: BLOCKED,
      media_stream_camera: BLOCKED,
      media_stream_mic: BLOCKED,
    },
  },
};

/** The folder with the cookies and the storage of a session; the empty name is the application's own. */
export function getProfileFolder(browserProgram: string, session: string): string {
  const name = session === '' ? 'application' : session.replace(/[^\w-]/g, '_');
  return join(getProfilesFolder(browserProgram), name);
}

/** The address of the empty page that the session's windows open with. */
export function getPlaceholder(browserProgram: string, session: string): string {
  return pathToFileURL(join(getProfileFolder(browserProgram, session), PLACEHOLDER_FILE)).href;
}

/** Makes the folder fit for a start: free of what a killed browser left, and with our preferences, also if it is an old one. */
export async function prepareProfile(folder: string, session: string): Promise<void> {
  await endLeftoverBrowser(folder);
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 });
  const preferencesFile = join(folder, 'Default', 'Preferences');
  const known = readPreferences(preferencesFile);
  const wanted = merge(known, session === '' ? OWN_PREFERENCES : SITE_PREFERENCES);
  if (!isDeepStrictEqual(wanted, known)) replaceFile(preferencesFile, JSON.stringify(wanted));
  writeFileSync(join(folder, PLACEHOLDER_FILE), '<!doctype html>');
}

/** The browser itself begins anew when it can't read the file. */
function readPreferences(file: string): Preferences {
  try {
    const preferences: unknown = JSON.parse(readFileSync(file, 'utf8'));
    return isGroup(preferences) ? preferences : {};
  } catch {
    return {};
  }
}

function merge(known: Preferences, ours: Preferences): Preferences {
  const changes = Object.entries(ours).map(([name, value]) => {
    const before = known[name];
    return [name, isGroup(value) ? merge(isGroup(before) ? before : {}, value) : value];
  });
  return { ...known, ...Object.fromEntries(changes) };
}

function isGroup(value: unknown): value is Preferences {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

function getProfilesFolder(browserProgram: string): string {
  const isSnap = [browserProgram, realpathSync(browserProgram)].some(path => path.includes('/snap/'));
  if (!isSnap) return join(getUserDataFolder(), 'browser');
  // A snap may not write to hidden folders of the home folder, where the data folder lies.
  const dataFolderKey = createHash('sha256').update(getUserDataFolder()).digest('hex').slice(0, 16);
  return join(homedir(), 'snap', basename(browserProgram), 'common', 'brindlemark', dataFolderKey);
}

/**
 * The browser of a killed application ends by itself within moments. Until then a new one would only hand its
 * command line over to it; and a lock from before a change of the computer's name would stop every later start.
 */
async function endLeftoverBrowser(folder: string): Promise<void> {
  const lock = readLock(join(folder, 'SingletonLock'));
  if (!lock) return;
  const end = performance.now() + LEFTOVER_END_MS;
  while (lock.host === hostname() && isBrowserOf(lock.pid, folder)) {
    if (performance.now() > end) process.kill(lock.pid, 'SIGKILL');
    await sleep(50);
  }
  for (const name of LOCK_FILES) rmSync(join(folder, name), { force: true });
}

function readLock(file: string): { host: string; pid: number } | null {
  try {
    const [, host, pid] = /^(.*)-(\d+)$/.exec(readlinkSync(file)) ?? [];
    return host !== undefined ? { host, pid: Number(pid) } : null;
  } catch {
    return null;
  }
}

function isBrowserOf(pid: number, folder: string): boolean {
  try {
    const commandLine = process.platform === 'linux'
      ? readFileSync(`/proc/${pid}/cmdline`, 'utf8')
      : execFileSync('ps', ['-o', 'args=', '-p', String(pid)], { encoding: 'utf8' });
    return commandLine.includes(folder);
  } catch {
    return false;
  }
}
