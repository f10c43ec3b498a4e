import { fileURLToPath } from 'node:url';

import type { AppWindow, MessageSender } from '../../platform/types.ts';
import { shellPage, updatePage } from '../common/paths.ts';
import { getMainWindow } from './index.ts';

/** Only the shell page of the main window may do this; `operation` names it in the failure. */
export function requireMainWindowSender(event: MessageSender, operation: string): void {
  const fault = findSenderFault(event, getMainWindow());
  if (fault) throw new Error(`${fault} for ${operation}.`);
}

export function isMainWindowPage(event: MessageSender): boolean {
  return findSenderFault(event, getMainWindow()) === null;
}

/** The update window's page is answered in whatever window it is. */
export function requireUpdatePage({ frame }: MessageSender): void {
  if (!frame.isMain || toFilePath(frame.url) !== updatePage) throw new Error('Invalid update request.');
}

export function findSenderFault({ window, frame }: MessageSender, mainWindow: AppWindow | null): string | null {
  if (!mainWindow || mainWindow.isDestroyed() || window !== mainWindow) return 'Invalid sender';
  if (!frame.isMain) return 'Subframe sender is not allowed';
  const page = toFilePath(frame.url || window.getUrl());
  if (page === null) return 'Invalid document origin';
  return page === shellPage ? null : 'Unexpected document origin';
}

function toFilePath(address: string): string | null {
  try {
    return fileURLToPath(address);
  } catch {
    return null;
  }
}
