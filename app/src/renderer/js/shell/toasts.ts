/*
 * Shows short messages in one popover region and removes them after a time that depends on their
 * kind. toastModel decides whether a message reuses a toast or pushes old ones out; the code here
 * carries that out in the page. The toasts array mirrors what is on screen, and removeToast is the
 * one way out for the timer, the close button, the overflow and the caller. The region is created
 * at the first message and moves into an open modal dialog when there is one.
 */
import { type ToastType, toastModel } from './toastModel.ts';
import { t } from './translations.ts';

interface ToastEntry {
  id: number;
  text: string;
  type: ToastType;
  element: HTMLElement;
  timer?: number;
}

const ICONS: Record<ToastType, string> = {
  error: 'M12 7v6M12 16.5v.01',
  success: 'M8 12.5l2.7 2.7L16 9.5',
  info: 'M12 11v6M12 7.5v.01',
};

/**
 * Must stay oldest first, because toastModel.place takes the toasts to remove from the front.
 */
const toasts: ToastEntry[] = [];
let lastId = 0;
let region: HTMLElement | undefined;

/** Shows the message for a while. The returned function takes it away sooner, when it has stopped being true. */
export function showMessage(message: unknown, type: string = 'info'): () => void {
  const text = String(message ?? '').trim();
  // Nothing can be shown without text or a body, yet the caller still gets a function it may call.
  if (!text || !document.body) {
    console.info(`[${type}]`, message);
    return () => {};
  }
  const kind = toastModel.normalizeType(type);
  region ??= createRegion();
  const { reuse, remove } = toastModel.place(toasts, { text, type: kind });
  // Ids start at 1, so a reuse of null finds no toast.
  const repeated = toasts.find(toast => toast.id === reuse);
  if (repeated) {
    // A dialog may have opened since the toast first appeared, and would cover it.
    bringToFront(region);
    waitForRemoval(repeated);
    playRepeatAnimation(repeated.element);
    return () => removeToast(repeated);
  }
  // The filter makes a new array, which matters because removeToast splices the original during
  // the loop.
  for (const toast of toasts.filter(({ id }) => remove.includes(id))) removeToast(toast);

  const toast: ToastEntry = { id: ++lastId, text, type: kind, element: createToastElement(text, kind) };
  toasts.push(toast);
  document.body.classList.add('has-toasts');
  toast.element.querySelector('.app-toast-close')!.addEventListener('click', () => removeToast(toast));
  toast.element.addEventListener('pointerenter', () => clearTimeout(toast.timer));
  // The pointer stops the countdown, and leaving starts the full duration again, not the rest of
  // it.
  toast.element.addEventListener('pointerleave', () => waitForRemoval(toast));
  region.append(toast.element);
  bringToFront(region);
  waitForRemoval(toast);
  return () => removeToast(toast);
}

function waitForRemoval(toast: ToastEntry): void {
  clearTimeout(toast.timer);
  toast.timer = window.setTimeout(() => removeToast(toast), toastModel.durationMs(toast.type));
}

function removeToast(toast: ToastEntry): void {
  clearTimeout(toast.timer);
  toast.element.remove();
  const index = toasts.indexOf(toast);
  // A toast may be removed twice, as when the caller's function runs after the timer. Without this
  // check, index -1 would make splice drop the newest toast.
  if (index >= 0) toasts.splice(index, 1);
  document.body.classList.toggle('has-toasts', toasts.length > 0);
}

function playRepeatAnimation(element: HTMLElement): void {
  element.classList.remove('is-repeated');
  // Reading the layout makes the browser notice the removal, so that the animation starts from the beginning.
  void element.offsetWidth;
  element.classList.add('is-repeated');
}

function createRegion(): HTMLElement {
  const element = document.createElement('div');
  element.id = element.className = 'app-toasts';
  // A manual popover isn't closed by Escape, a click elsewhere or another popover.
  element.popover = 'manual';
  return element;
}

/**
 * An open dialog covers everything that has not come up after it, and what is outside it can be neither pressed nor
 * heard. So the toasts are its guests until it closes.
 */
function bringToFront(element: HTMLElement): void {
  const dialog = [...document.querySelectorAll('dialog:modal')].at(-1);
  const host = dialog ?? document.body;
  if (element.parentElement !== host) {
    host.append(element);
    // When the dialog closes, the region looks for a host again: another modal dialog, or else the
    // body.
    dialog?.addEventListener('close', () => bringToFront(element), { once: true });
  }
  // The top layer is ordered by time of entry, so an open region must leave and enter again to
  // come out on top.
  if (element.matches(':popover-open')) element.hidePopover();
  element.showPopover();
}

function createToastElement(text: string, type: ToastType): HTMLElement {
  const element = document.createElement('div');
  element.className = `app-toast app-toast--${type}`;
  element.setAttribute('role', type === 'error' ? 'alert' : 'status');
  element.innerHTML = `
    <svg class="app-toast-icon" viewBox="0 0 24 24" aria-hidden="true">
      <circle cx="12" cy="12" r="9"/><path d="${ICONS[type]}"/>
    </svg>
    <div class="app-toast-text"></div>
    <button type="button" class="app-toast-close">×</button>`;
  // The message goes in as text, outside the template, so markup in it appears as plain
  // characters.
  element.querySelector('.app-toast-text')!.textContent = text;
  element.querySelector('.app-toast-close')!.setAttribute('aria-label', t('settings.close'));
  return element;
}
