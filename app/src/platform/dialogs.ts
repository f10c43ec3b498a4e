import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { acquireBrowser, releaseBrowser } from './browserProcess.ts';
import type { DevtoolsConnection } from './devtools.ts';
import { withTemporaryFolder } from './temporaryFolders.ts';
import type { AppWindow, FileToSave } from './types.ts';

const OPEN_TIMEOUT_MS = 30_000;

/**
 * Asks the user where to save the file, in the system's own dialog, which belongs to the window and asks before it replaces
 * a file. The old file stays until the new one is complete. The dialog is the one that the browser shows for downloads, and
 * it offers the file type that the ending of the name stands for.
 */
export async function saveFile(window: AppWindow, { name, content }: FileToSave): Promise<{ canceled: boolean }> {
  const browser = await acquireBrowser(window.session);
  try {
    await browser.connection.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true });
    return await withTemporaryFolder(async folder => {
      const file = join(folder, 'content');
      await writeFile(file, content);
      const url = await window.lendFile(file);
      const link = JSON.stringify({ href: url, download: name });
      const [wasSaved] = await Promise.all([
        followDownload(browser.connection, url, waitForDialog(window)),
        window.runScript(`Object.assign(document.createElement('a'), ${link}).click()`, true),
      ]);
      return { canceled: !wasSaved };
    });
  } finally {
    releaseBrowser(window.session);
  }
}

/** Resolves with whether the file was saved: false when the user did not want to. */
function followDownload(connection: DevtoolsConnection, wantedUrl: string, dialog: Promise<void>): Promise<boolean> {
  return new Promise((resolve, reject) => {
    let wantedId: string | null = null;
    let isDialogOpen = false;
    let isPlaceChosen = false;
    void dialog.then(() => { isDialogOpen = true; });
    const stopListening = [
      connection.on('Browser.downloadWillBegin', ({ guid, url }) => {
        if (url !== wantedUrl) return;
        wantedId = guid;
        clearTimeout(timer);
      }),
      connection.on('Browser.downloadProgress', ({ guid, state }) => {
        if (guid !== wantedId) return;
        // The browser calls both a cancelled dialog and a file that can't be written "canceled". Only in the second case
        // the download has gone on after the dialog.
        if (state === 'inProgress') isPlaceChosen ||= isDialogOpen;
        else if (state === 'canceled' && isPlaceChosen) finish(new Error('The file could not be written there.'));
        else finish(state === 'completed');
      }),
    ];
    const finish = (result: boolean | Error): void => {
      clearTimeout(timer);
      for (const stop of stopListening) stop();
      if (result instanceof Error) reject(result);
      else resolve(result);
    };
    // Downloads can be forbidden on a computer that others look after.
    const timer = setTimeout(() => finish(new Error('The browser did not open the save dialog.')), OPEN_TIMEOUT_MS);
    void connection.closed.then(() => finish(new Error('The browser has ended before the file was saved.')));
  });
}

/** The dialog takes the keyboard from the page. */
async function waitForDialog(window: AppWindow): Promise<void> {
  await window.runScript('new Promise(resolve => addEventListener("blur", () => resolve(), { once: true }))').catch(() => {});
}
