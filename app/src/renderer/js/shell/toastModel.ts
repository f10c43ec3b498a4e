export type ToastType = 'error' | 'success' | 'info';

interface ToastText {
  text: string;
  type: string;
}

export interface ToastPlacement {
  /** The toast on screen that already says this. */
  reuse: number | null;
  /** Toasts that make room, oldest first. */
  remove: number[];
}

const MAX_TOASTS = 4;

export const toastModel = Object.freeze({ MAX_TOASTS, normalizeType, durationMs, place });

function normalizeType(type: unknown): ToastType {
  return type === 'error' || type === 'success' ? type : 'info';
}

/** An error takes longer to read, and is missed at a higher price. */
function durationMs(type: unknown): number {
  return normalizeType(type) === 'error' ? 15_000 : 6_000;
}

/** `existing` is what stands on screen, oldest first. */
function place(existing: ({ id: number } & ToastText)[], incoming: ToastText, max = MAX_TOASTS): ToastPlacement {
  const type = normalizeType(incoming.type);
  const same = existing.find(toast => toast.text === incoming.text && normalizeType(toast.type) === type);
  if (same) return { reuse: same.id, remove: [] };
  const overflow = Math.max(existing.length + 1 - max, 0);
  return { reuse: null, remove: existing.slice(0, overflow).map(toast => toast.id) };
}
