import { join } from 'node:path';

import { getUserDataFolder } from '../../../platform/userData.ts';

/** Says which file could not be opened or read, so that the user can be shown it. The file is left as it is. */
export class DatabaseOpenError extends Error {
  readonly path: string;

  constructor(path: string, cause: unknown, step: 'open' | 'read' = 'open') {
    super(`Could not ${step} the database ${path}: ${cause instanceof Error ? cause.message : cause}`, { cause });
    this.name = 'DatabaseOpenError';
    this.path = path;
  }
}

/** Every installation has its data under the name `pallorin`: with another one, it would start without them. */
export function getDatabasePath(): string {
  return join(getUserDataFolder(), 'data', 'pallorin.sqlite');
}
