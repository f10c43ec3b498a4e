import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { application, createWindow, DataFolderError, getWindows, showSystemMessage } from '../../platform/index.ts';
import { error as logError } from '../../platform/logger.ts';
import { setUserDataFolder } from '../../platform/userData.ts';
import { isDamage } from '../common/damage.ts';
import { getLanguageStore } from '../common/languageStore.ts';
import { loadLanguage, t } from '../common/translations.ts';
import { explainTrouble } from '../common/trouble.ts';
import { DatabaseOpenError, getDatabasePath } from '../database/assetDb/damage.ts';
import { escapeHtml } from '../exports/printedPage.ts';

type Heading = 'startFailed' | 'databaseDamaged' | 'browserLost';

const SIZE = { width: 560, height: 280 };

/** Tells the user why the application did not start, and ends it with a failure code. */
export async function reportStartFailure(error: unknown, openBrowser: () => Promise<void>): Promise<void> {
  logError('Failed to start application:', error);
  await endWithReport('startFailed', error, openBrowser);
}

/** Ends the application in the same way when its database turns out damaged later: saving more could cost more data. */
export async function reportDamagedDatabase(error: unknown): Promise<void> {
  logError('The database is damaged:', error);
  await endWithReport('databaseDamaged', error);
}

/** All windows have vanished with the browser: a new one tells the user why. */
export async function reportLostBrowser(): Promise<void> {
  await endWithReport('browserLost', new Error(t('app.browserLostReason')));
}

async function endWithReport(heading: Heading, error: unknown, openBrowser = async () => {}): Promise<void> {
  loadLanguage(getLanguageStore().read());
  const reason = explainTrouble(error) ?? nameDatabase(error);
  try {
    if (error instanceof DataFolderError) borrowDataFolder();
    await openBrowser();
    await showFailure(heading, reason);
  } catch {
    await showSystemMessage(t(`app.${heading}`), reason);
  }
  await application.quit(1);
}

/** Of a damaged database SQLite doesn't say which file it is: the path is added. */
function nameDatabase(error: unknown): string {
  const named = isDamage(error) ? new DatabaseOpenError(getDatabasePath(), error, 'read') : error;
  return named instanceof Error ? named.message : String(named);
}

/** The browser that shows the report needs a data folder, too. */
function borrowDataFolder(): void {
  const folder = mkdtempSync(join(tmpdir(), 'brindlemark-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  setUserDataFolder(folder);
}

async function showFailure(heading: Heading, reason: string): Promise<void> {
  const unfinished = getWindows();
  const window = createWindow({ bounds: SIZE, title: t('app.title') });
  const closed = new Promise<void>(resolve => window.on('closed', resolve));
  await window.load(`data:text/html;charset=utf-8,${encodeURIComponent(renderFailure(heading, reason))}`);
  await Promise.all(unfinished.map(other => other.close()));
  await closed;
}

function renderFailure(heading: Heading, reason: string): string {
  return `<!doctype html>
    <title>${escapeHtml(t('app.title'))}</title>
    <style>
      :root { color-scheme: light dark; font: 15px/1.5 system-ui, sans-serif; }
      body { margin: 28px 32px; }
      h1 { font-size: 20px; margin: 0 0 12px; }
      pre { font: 13px/1.5 ui-monospace, monospace; white-space: pre-wrap; overflow-wrap: anywhere; }
    </style>
    <h1>${escapeHtml(t(`app.${heading}`))}</h1>
    <pre>${escapeHtml(reason)}</pre>
    <p>${escapeHtml(t('app.startFailedHint'))}</p>`;
}
