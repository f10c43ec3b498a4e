import { error as logError } from '../../platform/logger.ts';
import { isDamage } from './damage.ts';
import { t } from './translations.ts';

const DISK_FULL = /^(SQLITE_FULL|ENOSPC|EDQUOT)$/;
/** What the computer itself can fail at, by the codes of SQLite, of the system and of our own platform layer. */
const TEXTS: [codes: RegExp, text: string][] = [
  [DISK_FULL, 'message.diskFull'],
  [/^SQLITE_(BUSY|LOCKED)/, 'message.dataInUse'],
  [/^FILE_NOT_SAVED$/, 'message.fileNotSaved'],
];

let reportDamage: (error: unknown) => void = () => {};

/** Hears of every request that has met a damaged place in the database. */
export function onDamage(listener: typeof reportDamage): void {
  reportDamage = listener;
}

/** The sentence that tells the user what is wrong with the computer; null when something else has failed. */
export function explainTrouble(error: unknown): string | null {
  if (!(error instanceof Error)) return null;
  const { code } = error as NodeJS.ErrnoException;
  const text = TEXTS.find(([codes]) => codes.test(code ?? ''))?.[1];
  return text ? t(text) : explainTrouble(error.cause);
}

/** Whether this computer has failed and not an agency's site: SQLite's and the system's errors are known by their codes. */
export function isOwnTrouble(error: unknown): boolean {
  return error instanceof Error && /^(SQLITE_|E[A-Z]+$)/.test((error as NodeJS.ErrnoException).code ?? '');
}

export function isDiskFull(error: unknown): boolean {
  return DISK_FULL.test((error as NodeJS.ErrnoException).code ?? '');
}

/** For work that no request waits for. */
export function noteFailure(text: string, error: unknown): void {
  logError(text, error);
  noteDamage(error);
}

export function noteDamage(error: unknown): void {
  if (isDamage(error)) reportDamage(error);
}
