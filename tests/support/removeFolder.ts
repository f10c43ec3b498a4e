import { rm } from 'node:fs/promises';

/** A browser that has just ended may still be writing there, and only `rm` tries again with what has come meanwhile. */
export function removeFolder(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
}
