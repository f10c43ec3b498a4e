import { rm } from 'node:fs/promises';
import { acquireBrowser, releaseBrowser } from './browserProcess.ts';
import type { DevtoolsConnection } from './devtools.ts';
import type { AppWindow, SaveDialogOptions } from './types.ts';

const OPEN_TIMEOUT_MS = 30_000;

/**
 * Asks the user where to save a file, in the system's own dialog, which also asks before a file is replaced. Null when the
 * user cancels. The browser shows that dialog for downloads: an empty one in the window brings it up. The choice of file
 * types follows from the ending of the proposed name.
 */
export async function showSaveDialog(window: AppWindow, { defaultName }: SaveDialogOptions): Promise<string | null> {
  const browser = await acquireBrowser(window.session);
  try {
    await browser.connection.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true });
    const url = await window.runScript<string>('URL.createObjectURL(new Blob([]))');
    const link = JSON.stringify({ href: url, download: defaultName });
    const [chosen] = await Promise.all([
      waitForDownload(browser.connection, url),
      window.runScript(`Object.assign(document.createElement('a'), ${link}).click()`, true),
    ]);
    // The empty file has served its purpose. If the caller fails to write, it must not look like a finished one.
    if (chosen !== null) await rm(chosen, { force: true });
    return chosen;
  } finally {
    releaseBrowser(window.session);
  }
}

/** Resolves with the path of the downloaded file, null when the user cancelled it or the browser has gone. */
function waitForDownload(connection: DevtoolsConnection, wantedUrl: string): Promise<string | null> {
  return new Promise((resolve, reject) => {
    let wantedId: string | null = null;
    const stopListening = [
      connection.on('Browser.downloadWillBegin', ({ guid, url }) => {
        if (url !== wantedUrl) return;
        wantedId = guid;
        clearTimeout(timer);
      }),
      connection.on('Browser.downloadProgress', ({ guid, state, filePath }) => {
        if (guid === wantedId && state !== 'inProgress') finish(state === 'completed' ? filePath : null);
      }),
    ];
    const finish = (path: string | null): void => {
      clearTimeout(timer);
      for (const stop of stopListening) stop();
      resolve(path);
    };
    // Downloads can be forbidden on a computer that others look after.
    const timer = setTimeout(() => reject(new Error('The browser did not open the save dialog.')), OPEN_TIMEOUT_MS);
    void connection.closed.then(() => finish(null));
  });
}
