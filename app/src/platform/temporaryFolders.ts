import { readdirSync } from 'node:fs';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { findBrowser } from './browserPath.ts';
import { getProfileFolder } from './profiles.ts';

const PREFIX = 'temporary-';

/** A folder for the time of the action, in a place where the browser may read and write. */
export async function withTemporaryFolder<T>(action: (folder: string) => Promise<T>): Promise<T> {
  const parentFolder = getParentFolder();
  await mkdir(parentFolder, { recursive: true, mode: 0o700 });
  const folder = await mkdtemp(join(parentFolder, PREFIX));
  try {
    return await action(folder);
  } finally {
    await remove(folder);
  }
}

/** Removes what an earlier run was using when it was ended. */
export async function removeLeftoverFolders(): Promise<void> {
  const parentFolder = getParentFolder();
  const leftovers = readdirSync(parentFolder).filter(name => name.startsWith(PREFIX));
  await Promise.all(leftovers.map(name => remove(join(parentFolder, name))));
}

function getParentFolder(): string {
  return dirname(getProfileFolder(findBrowser(), ''));
}

async function remove(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
}
