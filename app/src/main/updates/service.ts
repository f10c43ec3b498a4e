/*
 * Takes an update through check, download and install, with one shared state whose phase decides
 * which step may run. A check fetches the signed manifest and remembers the artifact for this
 * platform, a download turns that artifact into a file, and an install passes the file to the
 * platform's installer. Called in a phase that doesn't fit, a step does nothing and answers with
 * what is known. Transitions go through `change`, which replaces the state and tells the
 * listeners. A failed fetch, download or install is logged and shows in the answer or the state,
 * not as a rejection.
 */
import { warn } from '../../platform/logger.ts';
import type { UpdateCheckStatus, UpdatePhase, UpdateState } from '../../shared/updates.ts';
import { downloadArtifact, requireUnchanged } from './download.ts';
import { type Desktop, installerFor } from './installers.ts';
import { fetchSignedManifest, type UpdateArtifact, type UpdateManifest } from './manifest.ts';
import { UpdateError } from './updateError.ts';
import { compareVersions } from './versions.ts';

export interface UpdateServiceOptions {
  currentVersion: string;
  platform?: string;
  arch?: string;
  manifestUrl: string;
  publicKey: string;
  channel?: string;
  allowLocalhost?: boolean;
  /** The folder for installers. */
  directory: string;
  desktop: Desktop;
  quit(): void;
  /** Time for the user to read what comes next. */
  quitDelayMs?: number;
}

export type UpdateService = ReturnType<typeof createUpdateService>;

const QUIT_DELAY_MS = 4000;
const PROGRESS_INTERVAL_MS = 100;
/** Phases that a new check would ruin: `check` then answers from what is known. */
const UNDER_WAY: readonly UpdatePhase[] = ['downloading', 'ready', 'installing', 'installed'];

/** Finds, downloads and installs new versions; holds the one state of all that. */
export function createUpdateService(options: UpdateServiceOptions) {
  const { currentVersion, manifestUrl, publicKey, channel, allowLocalhost = false, directory, desktop } = options;
  const { platform = process.platform, arch = process.arch, quitDelayMs = QUIT_DELAY_MS } = options;
  // Node's names joined, such as `win32-x64`: the manifest lists its artifacts under such keys.
  const platformKey = `${platform}-${arch}`;
  const listeners = new Set<(state: UpdateState) => void>();
  let announced: UpdateArtifact | null = null;
  // Set only by a download that has succeeded and cleared when the next one starts, so `install`
  // can't pick up the file of an earlier attempt.
  let verifiedFile: string | null = null;
  let abortion = new AbortController();
  let state: UpdateState = {
    phase: 'idle', required: false, current: currentVersion, latest: currentVersion, notes: '', received: 0, total: 0,
    error: '', installMessage: '', platformKey,
  };

  async function check(): Promise<UpdateCheckStatus> {
    // Comes before any change of state: without an address or a key the phase stays as it was and
    // listeners hear nothing.
    if (!manifestUrl || !publicKey) return { status: 'disabled' };
    if (state.phase === 'checking') return { status: 'busy' };
    if (UNDER_WAY.includes(state.phase)) return { status: state.required ? 'required' : 'available' };
    // Set before the first await, so that a second call made meanwhile finds this phase and
    // answers `busy`.
    change({ phase: 'checking', error: '' });
    let manifest: UpdateManifest;
    try {
      manifest = await fetchSignedManifest({ url: manifestUrl, publicKey, allowLocalhost, channel });
    } catch (error) {
      const reason = getCode(error, 'error');
      warn(`[updates] Update check skipped (${reason}): ${(error as Error).message}`);
      change({ phase: 'idle' });
      // A server that refuses leaves its HTTP status in the error. A network error without one
      // counts as being offline, and the answer carries `isOffline` only then.
      const isOffline = reason === 'network' && (error as UpdateError).status === undefined;
      return { status: 'unavailable', reason, ...(isOffline && { isOffline }) };
    }
    return announce(manifest);
  }

  function announce({ version, minimumVersion, notes = '', artifacts }: UpdateManifest): UpdateCheckStatus {
    // With 1.2.0 running and a minimum of 1.3.0 the comparison gives -1: the update is required.
    // With a minimum of 1.2.0 it gives 0, and the offered version decides.
    const required = compareVersions(currentVersion, minimumVersion) < 0;
    if (!required && compareVersions(currentVersion, version) >= 0) {
      change({ phase: 'idle' });
      return { status: 'current' };
    }
    const artifact = artifacts[platformKey];
    if (!artifact) {
      warn(`[updates] Update ${version} has no installer for ${platformKey}; continuing.`);
      change({ phase: 'idle' });
      return { status: 'unavailable', reason: 'no-artifact' };
    }
    announced = artifact;
    // It becomes part of a file name, in which not every system takes the blanks that may stand around it.
    change({ phase: 'available', required, latest: version.trim(), notes, received: 0, total: artifact.size });
    return { status: required ? 'required' : 'available' };
  }

  /** Resolves when the download has ended, verified or failed. */
  async function startDownload(): Promise<UpdateState> {
    // The `error` phase is accepted too, so that a failed download or install can be followed by a
    // new download of the same artifact.
    if (!announced || !['available', 'error'].includes(state.phase)) return getState();
    const artifact = announced;
    // An aborted signal stays aborted, so each download needs a controller of its own. `cancel`
    // reads the variable when called and thus reaches the latest one.
    abortion = new AbortController();
    verifiedFile = null;
    change({ phase: 'downloading', error: '', received: 0, total: artifact.size });
    try {
      verifiedFile = await downloadArtifact({
        artifact, version: state.latest, platformKey, directory, allowLocalhost, signal: abortion.signal,
        onProgress: createProgressReport(),
      });
      change({ phase: 'ready', received: artifact.size });
    } catch (error) {
      warn('[updates] Update download failed:', (error as Error).message);
      change({ phase: 'error', error: getCode(error, 'error') });
    }
    return getState();
  }

  /** A whole installer arrives in many thousand pieces; the window needs to hear of a few a second. */
  function createProgressReport() {
    let reportedAt = -Infinity;
    return ({ received, total }: { received: number; total: number }): void => {
      const now = performance.now();
      // The last piece has `received` equal to `total` and is reported whatever the time. With
      // pieces after 0, 40, 90 and 130 ms, those at 0 and 130 are reported; the initial -Infinity
      // lets the first one through.
      if (received < total && now - reportedAt < PROGRESS_INTERVAL_MS) return;
      reportedAt = now;
      change({ received, total });
    };
  }

  async function install(): Promise<UpdateState> {
    // After `install-failed` the file is still there and may be tried again. Any other error code
    // needs a new download first, because this condition turns it away.
    const canInstall = state.phase === 'ready' || (state.phase === 'error' && state.error === 'install-failed');
    if (!canInstall || !announced || !verifiedFile) return getState();
    const installer = installerFor(platform);
    if (!installer) {
      change({ phase: 'error', error: 'unsupported-platform' });
      return getState();
    }
    change({ phase: 'installing', error: '' });
    try {
      // Time may have passed since the download, so the file is held against its artifact right
      // before use. If this throws, the installer doesn't run.
      await requireUnchanged(verifiedFile, announced);
      await installer.install(verifiedFile, desktop);
      change({ phase: 'installed', installMessage: installer.message });
      // The state with the installer's message is out before the timer starts, which leaves the
      // user the delay to read it.
      if (installer.quit) setTimeout(options.quit, quitDelayMs);
    } catch (error) {
      warn('[updates] Update install failed:', (error as Error).message);
      change({ phase: 'error', error: getCode(error, 'install-failed') });
    }
    return getState();
  }

  function getState(): UpdateState {
    // Callers and listeners get a copy, so that writing to it doesn't alter the state held here.
    return { ...state };
  }

  function change(changes: Partial<UpdateState>): void {
    state = { ...state, ...changes };
    for (const listener of listeners) listener(getState());
  }

  return {
    check,
    startDownload,
    install,
    cancel: () => abortion.abort(),
    getState,
    /** Returns the function that removes the listener. */
    onChange(listener: (state: UpdateState) => void): () => void {
      listeners.add(listener);
      return () => { listeners.delete(listener); };
    },
  };
}

/**
 * Other errors can have a `code` too, such as Node's `ENOENT`. Only those of `UpdateError` pass;
 * the rest become the fallback.
 */
function getCode(error: unknown, fallback: string): string {
  return error instanceof UpdateError ? error.code : fallback;
}
