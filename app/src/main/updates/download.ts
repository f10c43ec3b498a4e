import { createHash, type Hash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, open, readdir, realpath, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';

import type { UpdateArtifact } from './manifest.ts';
import { requestSafely, toUpdateError } from './request.ts';
import { UpdateError } from './updateError.ts';

interface DownloadOptions {
  artifact: UpdateArtifact;
  version: string;
  platformKey: string;
  directory: string;
  onProgress(progress: { received: number; total: number }): void;
  signal: AbortSignal;
  allowLocalhost: boolean;
  /** How long the server may send nothing. */
  silenceMs?: number;
  /** The program file that is running, when the user started it right from the folder of downloads. */
  runningFile?: string;
}

const FILE_PREFIX = 'Brindlemark-';
const EXTENSIONS = { dmg: 'dmg', nsis: 'exe', appimage: 'AppImage' };
const SILENCE_MS = 60_000;

const requestTexts = {
  insecure: 'The download URL must use HTTPS.',
  redirected: 'The download redirected to a non-HTTPS address.',
  failed: 'The download failed',
  server: 'The download server',
};

/** Resolves to the path of an installer that is the announced one, byte for byte; else throws an `UpdateError`. */
export async function downloadArtifact(options: DownloadOptions): Promise<string> {
  const { artifact, version, platformKey, directory, runningFile = process.env.APPIMAGE } = options;
  const path = join(directory, `${FILE_PREFIX}${version}-${platformKey}.${EXTENSIONS[artifact.kind]}`);
  const partialPath = `${path}.part`;
  await mkdir(directory, { recursive: true });
  await deleteDownloads(directory, runningFile);
  try {
    await receive(partialPath, options);
    await rename(partialPath, path);
    return path;
  } catch (error) {
    await rm(partialPath, { force: true });
    throw options.signal.aborted ? new UpdateError('cancelled', 'The download was cancelled.') : toUpdateError(error, requestTexts);
  }
}

/** A file that is no longer the announced one is deleted, and the failure says so. */
export async function requireUnchanged(path: string, artifact: UpdateArtifact): Promise<void> {
  if (await isUnchanged(path, artifact)) return;
  await rm(path, { force: true });
  throw createMismatch();
}

async function isUnchanged(path: string, artifact: UpdateArtifact): Promise<boolean> {
  const digest = createHash('sha256');
  let size = 0;
  try {
    for await (const chunk of createReadStream(path)) {
      size += chunk.length;
      digest.update(chunk);
    }
  } catch {
    // Somebody has deleted the file, or it can't be read any more.
    return false;
  }
  return isAnnounced(artifact, size, digest);
}

async function deleteDownloads(directory: string, runningFile: string | undefined): Promise<void> {
  // `runningFile` is a path without symbolic links, with which those of the folder are compared.
  const folder = await realpath(directory);
  const paths = (await readdir(folder)).filter(name => name.startsWith(FILE_PREFIX)).map(name => join(folder, name));
  // The running program stays: if the download fails, the user still needs it.
  const unused = paths.filter(path => path !== runningFile);
  await Promise.all(unused.map(path => rm(path, { recursive: true, force: true })));
}

async function receive(path: string, options: DownloadOptions): Promise<void> {
  const { artifact, allowLocalhost, onProgress, signal, silenceMs = SILENCE_MS } = options;
  const silence = new AbortController();
  const timer = setTimeout(() => silence.abort(new Error(`nothing arrived for ${silenceMs / 1000} seconds`)), silenceMs);
  const digest = createHash('sha256');
  let received = 0;
  try {
    const response = await requestSafely(artifact.url, requestTexts, {
      allowLocalhost, signal: AbortSignal.any([signal, silence.signal]),
    });
    const file = await open(path, 'w');
    try {
      for await (const chunk of response.body ?? []) {
        timer.refresh();
        received += chunk.length;
        if (received > artifact.size) throw new UpdateError('bad-download', 'The download is larger than announced.');
        digest.update(chunk);
        await file.writeFile(chunk);
        onProgress({ received, total: artifact.size });
      }
    } finally {
      await file.close();
    }
  } finally {
    clearTimeout(timer);
  }
  if (!isAnnounced(artifact, received, digest)) throw createMismatch();
}

function isAnnounced({ size, sha256 }: UpdateArtifact, receivedSize: number, digest: Hash): boolean {
  return receivedSize === size && digest.digest('hex') === sha256;
}

function createMismatch(): UpdateError {
  return new UpdateError('bad-download', 'The downloaded file did not match its checksum.');
}
