import { randomUUID } from 'node:crypto';
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';

/**
 * Writes beside the file, waits until the disk has it all and moves the result over the file. So there is always a whole
 * one, the old or the new, whenever the program ends or the power fails.
 */
export function replaceFile(path: string, content: string, mode?: number): void {
  // The same name every time: the next write replaces what a killed program has left.
  const temporaryPath = `${path}.tmp`;
  try {
    mkdirSync(dirname(path), { recursive: true });
    // The mode counts only for a file that is new.
    rmSync(temporaryPath, { force: true });
    writeFileSync(temporaryPath, content, { mode, flush: true });
    renameSync(temporaryPath, path);
  } catch (error) {
    rmSync(temporaryPath, { force: true });
    throw error;
  }
}

/** As `replaceFile`, but this process goes on meanwhile, and can even write the same path twice at once: for pictures. */
export async function replaceLargeFile(path: string, content: Buffer): Promise<void> {
  // A name of its own: the file's name can be so long that no ending fits behind it.
  const temporaryPath = join(dirname(path), `${randomUUID()}.tmp`);
  try {
    await mkdir(dirname(path), { recursive: true });
    await writeFile(temporaryPath, content, { flag: 'wx', flush: true });
    await rename(temporaryPath, path);
  } catch (error) {
    await rm(temporaryPath, { force: true });
    throw error;
  }
}
