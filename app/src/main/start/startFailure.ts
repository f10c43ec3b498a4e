import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { application, createWindow, DataFolderError, getWindows, showSystemMessage } from '../../platform/index.ts';
import { setUserDataFolder } from '../../platform/userData.ts';
import { getLanguageStore } from '../common/languageStore.ts';
import { error as logError } from '../common/logger.ts';
import { getSection } from '../common/translations.ts';

type Heading = 'startFailed' | 'databaseDamaged';

const SIZE = { width: 560, height: 280 };

/** Tells the user why the application did not start, and ends it with a failure code. */
export async function reportStartFailure(error: unknown, openBrowser: () => Promise<void>): Promise<void> {
  logError('Failed to start application:', error);
  await endWithReport('startFailed', error, openBrowser);
}

/** Ends the application in the same way when its database turns out damaged later: saving more could cost more data. */
export async function reportDamagedDatabase(error: Error): Promise<void> {
  logError('The database is damaged:', error);
  await endWithReport('databaseDamaged', error);
}

async function endWithReport(heading: Heading, error: unknown, openBrowser = async () => {}): Promise<void> {
  const texts = getSection('app', getLanguageStore().read());
  const reason = error instanceof Error ? error.message : String(error);
  try {
    if (error instanceof DataFolderError) borrowDataFolder();
    await openBrowser();
    await showFailure(texts, heading, reason);
  } catch {
    await showSystemMessage(String(texts[heading]), reason);
  }
  await application.quit(1);
}

/** The browser that shows the report needs a folder, too. */
function borrowDataFolder(): void {
  const folder = mkdtempSync(join(tmpdir(), 'brindlemark-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  setUserDataFolder(folder);
}

async function showFailure(texts: Record<string, unknown>, heading: Heading, reason: string): Promise<void> {
  const unfinished = getWindows();
  const window = createWindow({ bounds: SIZE, title: String(texts.title) });
  const closed = new Promise<void>(resolve => window.on('closed', resolve));
  await window.load(`data:text/html;charset=utf-8,${encodeURIComponent(renderFailure(texts, heading, reason))}`);
  await Promise.all(unfinished.map(other => other.close()));
  await closed;
}

function renderFailure(texts: Record<string, unknown>, heading: Heading, reason: string): string {
  return `<!doctype html>
    <title>${escapeHtml(texts.title)}</title>
    <style>
      :root { color-scheme: light dark; font: 15px/1.5 system-ui, sans-serif; }
      body { margin: 28px 32px; }
      h1 { font-size: 20px; margin: 0 0 12px; }
      pre { font: 13px/1.5 ui-monospace, monospace; white-space: pre-wrap; overflow-wrap: anywhere; }
    </style>
    <h1>${escapeHtml(texts[heading])}</h1>
    <pre>${escapeHtml(reason)}</pre>
    <p>${escapeHtml(texts.startFailedHint)}</p>`;
}

function escapeHtml(text: unknown): string {
  return String(text).replace(/[&<>"]/g, character => `&#${character.charCodeAt(0)};`);
}
