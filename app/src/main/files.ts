import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/** Writes beside the file and moves the result over it, so that the file is whole at every moment. */
export function replaceFile(path: string, content: string, mode?: number): void {
  const temporaryPath = `${path}.tmp-${process.pid}`;
  try {
    mkdirSync(dirname(path), { recursive: true });
    // The mode counts only for a file that is new.
    rmSync(temporaryPath, { force: true });
    writeFileSync(temporaryPath, content, { mode });
    renameSync(temporaryPath, path);
  } catch (error) {
    rmSync(temporaryPath, { force: true });
    throw error;
  }
}
