import { chmod } from 'node:fs/promises';

/** The platform's ways to hand a file over to the system. Each rejects when the system refuses it. */
export interface Desktop {
  openPath(path: string): Promise<void>;
  showInFolder(path: string): Promise<void>;
  startDetached(command: string): Promise<void>;
}

interface Installer {
  install(file: string, desktop: Desktop): Promise<void>;
  /** The application has to end, so that the installer can replace it. */
  quit: boolean;
  /** The key of the instruction that the update window shows. */
  message: string;
}

const installers: Partial<Record<string, Installer>> = {
  darwin: {
    install: (file, desktop) => desktop.openPath(file),
    quit: true,
    message: 'update-opened-dmg',
  },
  win32: {
    install: (file, desktop) => desktop.startDetached(file),
    quit: true,
    message: 'update-started-installer',
  },
  linux: {
    install: async (file, desktop) => {
      // The file is the program itself, and file managers start only what may be run.
      await chmod(file, 0o755);
      await desktop.showInFolder(file);
    },
    quit: false,
    message: 'update-show-file',
  },
};

export function installerFor(platform: string): Installer | null {
  return installers[platform] ?? null;
}
