import { type AgencyStatus, needsLogin } from '../../../shared/agencies.ts';
import type { Dictionary } from '../../../shared/application.ts';
import { getElement } from '../elements.ts';
import { formatDate, getPageLocale } from '../texts/formats.ts';
import { appState } from './state.ts';

const STATUS_CLASSES: Record<AgencyStatus, string> = {
  loggedIn: 'status-logged-in',
  loggedOut: 'status-logged-out',
  checking: 'status-checking',
  error: 'status-error',
};

export function t(key: string, variables: Record<string, unknown> = {}): string {
  const text = getTranslationValue(key);
  if (typeof text !== 'string') {
    console.warn(`Missing renderer translation: ${key}`);
    return key;
  }
  return Object.entries(variables).reduce((filled, [name, value]) => filled.replaceAll(`{${name}}`, () => String(value)), text);
}

export function getTranslationValue(key: string): string | Dictionary | undefined {
  return key.split('.').reduce<string | Dictionary | undefined>(
    (section, part) => (typeof section === 'object' && Object.hasOwn(section, part) ? section[part] : undefined),
    appState.translations,
  );
}

/** Writes a text that the next translation of the interface keeps, in its new language. */
export function showText(element: HTMLElement, key: string): void {
  element.dataset.i18n = key;
  element.textContent = t(key);
}

/**
 * Fills the static texts of the document from their keys. It sets the document's language every time, which is the signal
 * to draw again what code has written.
 */
export function translateInterface(): void {
  document.documentElement.lang = appState.currentLanguage;
  // Date fields write a day as all other places do.
  document.body.lang = getDateLocale();
  for (const field of document.querySelectorAll<HTMLInputElement>('input[type="date"]')) rewriteDay(field);
  forEachMarked('data-i18n', (element, text) => { element.textContent = text; });
  forEachMarked('data-i18n-placeholder', (element, text) => element.setAttribute('placeholder', text));
  forEachMarked('data-i18n-title', showTitle);
  forEachMarked('data-i18n-aria-label', (element, text) => element.setAttribute('aria-label', text));
  forEachMarked('data-i18n-tip', (element, text) => {
    element.setAttribute('data-tip', text);
    element.setAttribute('aria-label', text);
  });
  const selector = getElement<HTMLSelectElement>('language-select');
  if (selector) selector.value = appState.currentLanguage;
}

export function onTranslation(redraw: () => void): void {
  new MutationObserver(redraw).observe(document.documentElement, { attributes: true, attributeFilter: ['lang'] });
}

export function translateStatus(state: { enabled?: boolean; status?: string }): string {
  if (needsLogin(state)) return t('session.loginNeeded');
  return t(`session.${isKnownStatus(state.status) ? state.status : 'unknown'}`);
}

export function getStatusClass(status?: string): string {
  return isKnownStatus(status) ? STATUS_CLASSES[status] : 'status-unknown';
}

export function getDateLocale(): string {
  return getPageLocale(appState.currentLanguage);
}

export function formatDateTime(isoDate: string | null | undefined): string {
  return formatDate(isoDate, 'dateTime', getDateLocale());
}

function forEachMarked(attribute: string, apply: (element: Element, text: string) => void): void {
  for (const element of document.querySelectorAll(`[${attribute}]`)) apply(element, t(element.getAttribute(attribute)!));
}

/** A date field takes over the language only with another value. */
function rewriteDay(field: HTMLInputElement): void {
  const { value } = field;
  field.value = value === '' ? '2000-01-01' : '';
  field.value = value;
}

/** The collapsed sidebar draws its own tooltips; the browser's would stand beside them. */
function showTitle(element: Element, label: string): void {
  if (element.classList.contains('sidebar-item')) {
    element.setAttribute('data-sidebar-tooltip', label);
    element.setAttribute('aria-label', label);
    element.removeAttribute('title');
    return;
  }
  element.setAttribute('title', label);
  if (element.hasAttribute('aria-label')) element.setAttribute('aria-label', label);
}

function isKnownStatus(status = ''): status is AgencyStatus {
  return Object.hasOwn(STATUS_CLASSES, status);
}
