/*
 * Finds the program file of a Chromium-based browser. A path set in the environment decides alone;
 * otherwise a list of candidate paths is built for the platform, and the first that passes the
 * check is taken. The order of that list is therefore the order of preference.
 */
import { accessSync, constants, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';

// In the order of preference: Chromium, Chrome, Edge.
const COMMANDS = [
  'chromium', 'chromium-browser',
  'google-chrome-stable', 'google-chrome',
  'microsoft-edge-stable', 'microsoft-edge',
];
const COMMAND_FOLDERS = ['/usr/bin', '/usr/local/bin', '/snap/bin', '/opt/google/chrome', '/opt/microsoft/msedge'];
const MAC_APPLICATIONS = ['Chromium', 'Google Chrome', 'Microsoft Edge'];
const WINDOWS_PROGRAMS = [
  ['Chromium', 'Application', 'chrome.exe'],
  ['Google', 'Chrome', 'Application', 'chrome.exe'],
  ['Microsoft', 'Edge', 'Application', 'msedge.exe'],
] as const;

/** The program file of the browser that shows the windows. Throws what to install when there is none. */
export function findBrowser(
  platform: NodeJS.Platform = process.platform,
  env: NodeJS.ProcessEnv = process.env,
  isProgram: (path: string) => boolean = isExecutableFile,
): string {
  const chosen = env.BRINDLEMARK_BROWSER;
  // An empty setting counts as none. A wrong one throws instead of falling through to the search.
  if (chosen) {
    if (isProgram(chosen)) return chosen;
    throw new Error(`The setting BRINDLEMARK_BROWSER names no program that can be started: ${chosen}`);
  }
  const found = listCandidates(platform, env).find(isProgram);
  if (!found) {
    throw new Error('Brindlemark needs Chromium, Google Chrome or Microsoft Edge: please install one of them and start again.');
  }
  return found;
}

function listCandidates(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string[] {
  // On macOS the application bundles come before the commands, so a Chrome bundle wins over a
  // `chromium` command.
  return platform === 'win32' ? listWindowsPrograms(env) : [
    ...(platform === 'darwin' ? listMacApplications(env.HOME ?? homedir()) : []),
    ...COMMANDS.flatMap(command => {
      // Each command is tried in all folders before the next command, PATH first. The fixed
      // folders still find a browser when PATH is short or unset.
      return [...splitPath(env.PATH, ':'), ...COMMAND_FOLDERS].map(folder => posix.join(folder, command));
    }),
  ];
}

function listWindowsPrograms(env: NodeJS.ProcessEnv): string[] {
  // Variables that aren't set are dropped, since `win32.join` throws on undefined.
  const folders = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA].filter(folder => folder !== undefined);
  return WINDOWS_PROGRAMS.flatMap(program => [
    ...folders.map(folder => win32.join(folder, ...program)),
    ...splitPath(env.PATH, ';').map(folder => win32.join(folder, program.at(-1)!)),
  ]);
}

function listMacApplications(home: string): string[] {
  return MAC_APPLICATIONS.flatMap(name => ['/Applications', posix.join(home, 'Applications')].map(folder => {
    return posix.join(folder, `${name}.app`, 'Contents', 'MacOS', name);
  }));
}

function splitPath(path: string | undefined, separator: string): string[] {
  // Empty entries go, as in '/usr/bin::/bin': joined with a command they would give a relative
  // path, looked up in the current folder.
  return (path ?? '').split(separator).filter(folder => folder !== '');
}

function isExecutableFile(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    // Folders can pass the check for execution too, so the path must also be a file. A missing
    // path throws and counts as no program.
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
