import type { Language, UpdateCheckResult } from './application.ts';

export type UpdatePhase =
  | 'idle' | 'checking' | 'available' | 'downloading' | 'ready' | 'installing' | 'installed' | 'error';

export interface UpdateState {
  phase: UpdatePhase;
  /** The running version is too old to go on with. */
  required: boolean;
  current: string;
  latest: string;
  notes: string;
  /** Bytes of the installer. */
  received: number;
  total: number;
  /** The code of the last failed download or installation, else empty. */
  error: string;
  /** Which instruction follows the installation. */
  installMessage: string;
  platformKey: string;
}

export interface UpdateCheckStatus {
  status: UpdateCheckResult;
  /** Why the check led to nothing. */
  reason?: string;
  /** No server has answered: the computer may be without a network. */
  isOffline?: boolean;
}

/** All that the update window shows. */
export interface UpdateWindowSnapshot extends UpdateState {
  /** The start waits for this update: there is no "later". */
  blocking: boolean;
  strings: Record<string, string> & { language: Language };
}

export interface UpdateRequests {
  'update:state': () => UpdateWindowSnapshot;
  /** Answered when the download has ended. */
  'update:download': () => UpdateWindowSnapshot;
  'update:install': () => UpdateWindowSnapshot;
  /** False: the update is required, the window stays. */
  'update:later': () => boolean;
  'update:quit': () => void;
}

export interface UpdatePushes {
  'update:changed': [snapshot: UpdateWindowSnapshot];
}

/** What the update window reaches outside itself: `window.updateApi`. */
export interface UpdateApi {
  state(): Promise<UpdateWindowSnapshot>;
  download(): Promise<UpdateWindowSnapshot>;
  install(): Promise<UpdateWindowSnapshot>;
  later(): Promise<boolean>;
  quit(): Promise<void>;
  /** Returns the function that ends the subscription. */
  onChange(callback: (snapshot: UpdateWindowSnapshot) => void): () => void;
}

declare global {
  interface Window {
    updateApi: UpdateApi;
  }
}
