import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { withBrowser } from './browserProcess.ts';
import type { DevtoolsConnection } from './devtools.ts';
import { FileNotSavedError } from './errors.ts';
import { asksBeforeReplacing, holdFile, type MayReplace } from './heldFile.ts';
import { withTemporaryFolder } from './temporaryFolders.ts';
import type { AppWindow, FileToSave } from './types.ts';

const OPEN_TIMEOUT_MS = 30_000;

type Outcome = 'saved' | 'canceled' | 'failed';

let lastSaving: Promise<unknown> = Promise.resolve();

/**
 * Asks the user where to save the file, in the system's own dialog, which belongs to the window. The old file stays until the
 * new one is complete. The dialog is the one that the browser shows for downloads, and it offers the file type that the ending
 * of the name stands for. Where it doesn't ask before it replaces a file, `mayReplace` does, and after a "no" it opens again.
 */
export function saveFile(window: AppWindow, file: FileToSave, mayReplace: MayReplace): Promise<{ canceled: boolean }> {
  return withBrowser(window.session, async ({ connection }) => {
    await connection.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true });
    const save = await asksBeforeReplacing() ? saveAtOnce : saveOnceAllowed;
    return { canceled: !await save(window, connection, file, mayReplace) };
  });
}

function saveAtOnce(window: AppWindow, connection: DevtoolsConnection, { name, content }: FileToSave): Promise<boolean> {
  return withTemporaryFolder(async folder => {
    const file = join(folder, 'content');
    await writeFile(file, content);
    return isSaved(await download(window, connection, await window.lendFile(file), name));
  });
}

/** One after the other: of two unfinished files nobody could tell which is whose. */
function saveOnceAllowed(...save: Parameters<typeof holdAndSave>): Promise<boolean> {
  const saving = lastSaving.then(() => holdAndSave(...save));
  lastSaving = saving.catch(() => {});
  return saving;
}

async function holdAndSave(
  window: AppWindow, connection: DevtoolsConnection, file: FileToSave, mayReplace: MayReplace,
): Promise<boolean> {
  for (;;) {
    const held = await holdFile(connection, file, mayReplace);
    try {
      const outcome = await download(window, connection, held.url, file.name);
      if (!held.isRefused()) return isSaved(outcome);
    } finally {
      held.close();
    }
  }
}

function isSaved(outcome: Outcome): boolean {
  if (outcome === 'failed') throw new FileNotSavedError('The file could not be written there.');
  return outcome === 'saved';
}

async function download(window: AppWindow, connection: DevtoolsConnection, url: string, name: string): Promise<Outcome> {
  const link = JSON.stringify({ href: url, download: name });
  const [outcome] = await Promise.all([
    followDownload(connection, url, waitForDialog(window)),
    window.runScript(`Object.assign(document.createElement('a'), ${link}).click()`, true),
  ]);
  return outcome;
}

function followDownload(connection: DevtoolsConnection, wantedUrl: string, dialog: Promise<void>): Promise<Outcome> {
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
        else if (state === 'canceled') finish(isPlaceChosen ? 'failed' : 'canceled');
        else finish('saved');
      }),
    ];
    const finish = (result: Outcome | Error): void => {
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
