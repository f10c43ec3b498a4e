import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after } from 'node:test';
import type { Database } from 'better-sqlite3';
import { removeFolder } from '../../../../../tests/support/removeFolder.ts';
import { setUserDataFolder } from '../../../platform/userData.ts';
import { getDatabase } from './connection.ts';

/** A folder that is removed when the calling test file has ended. */
export function createTestFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'brindlemark-test-'));
  // A hook that fails keeps the ones after it from running.
  after(() => removeFolder(folder));
  return folder;
}

/** The application's own connection, on a new file. */
export function openTestDatabase(): Database {
  after(() => getDatabase().close());
  setUserDataFolder(createTestFolder());
  return getDatabase();
}
