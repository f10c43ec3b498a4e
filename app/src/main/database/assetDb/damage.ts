import { join } from 'node:path';

import { getUserDataFolder } from '../../../platform/userData.ts';

/** SQLite's codes for a file whose content makes no sense. */
const DAMAGE = /^SQLITE_(CORRUPT|NOTADB)/;

/** Says which file could not be opened or read, so that the user can be shown it. The file is left as it is. */
export class DatabaseOpenError extends Error {
  readonly path: string;

  constructor(path: string, cause: unknown, step: 'open' | 'read' = 'open') {
    super(`Could not ${step} the database ${path}: ${cause instanceof Error ? cause.message : cause}`, { cause });
    this.name = 'DatabaseOpenError';
    this.path = path;
  }
}

/** Whether a read or a save has met a damaged place in the file. Going on could cost more data. */
export function isDamage(error: unknown): boolean {
  return error instanceof Error && DAMAGE.test((error as NodeJS.ErrnoException).code ?? '');
}

export function getDatabasePath(): string {
  return join(getUserDataFolder(), 'data', 'pallorin.sqlite');
}
