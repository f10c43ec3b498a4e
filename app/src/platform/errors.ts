import { redactUrl } from './logger.ts';

/** A page that could not be loaded. `code` is the browser's own name of the reason: "ERR_NAME_NOT_RESOLVED". */
export class LoadError extends Error {
  override readonly name = 'LoadError';
  readonly code: string;
  readonly url: string;

  constructor(code: string, url: string) {
    super(`${code} loading '${redactUrl(url)}'`);
    this.code = code;
    this.url = redactUrl(url);
  }
}

/** The application cannot keep anything: its folder is read-only, belongs to somebody else or is on a full disk. */
export class DataFolderError extends Error {
  override readonly name = 'DataFolderError';

  constructor(folder: string, cause: unknown) {
    super(`Brindlemark cannot write to its data folder ${folder}: ${cause instanceof Error ? cause.message : cause}`, { cause });
  }
}

/** The place that the user has chosen for a file can't take it. */
export class FileNotSavedError extends Error {
  override readonly name = 'FileNotSavedError';
  readonly code = 'FILE_NOT_SAVED';
}

/** How much of an error's texts is taken over from a page, which can put whole documents into them. */
export const LONGEST_PAGE_ERROR = { message: 500, stack: 4000 };

/** What a script threw in the page, with the page's own name, message and stack. */
export class ScriptError extends Error {
  constructor(name: string, message: string, stack: string) {
    super(message);
    this.name = name;
    this.stack = stack;
  }
}

/** Whether a command got no answer because its window or the browser had ended. */
export function isGone(error: unknown): boolean {
  return error instanceof Error && /: (window|page|browser) (closed|crashed)$/.test(error.message);
}

/** Whether the window can't load another page either, as it can when only the process of its page has ended. */
export function isWindowGone(error: unknown): boolean {
  return isGone(error) && !(error as Error).message.endsWith(': page crashed');
}

/** Whether a script got no answer because its page made way for the next one. */
export function isLeftPage(error: unknown): boolean {
  return error instanceof Error && /^Runtime\.evaluate: .*(navigated|context)/i.test(error.message);
}
