/*
 * Keeps select lists that offer agencies in step with which agencies are enabled and which need a
 * login. One observer on the document notices added lists or options and a changed interface
 * language, and queues a single microtask that goes through all selects again. That pass hides,
 * disables and labels the agency options, then moves the selection if its option can no longer be
 * chosen. The observer and the queue flag live in appState, next to the runtime state that decides
 * what is shown.
 */
import { type AgencyId, needsLogin } from '../../../shared/agencies.ts';
import { appState } from './state.ts';
import { t } from './translations.ts';

export function isAgencyAvailableInFilters(agencyId: string): boolean {
  return appState.runtimeState[agencyId as AgencyId]?.enabled === true;
}

/** An agency filter is any list that offers an agency, whichever page made it. */
export function isAgencyDropdown(select: unknown): select is HTMLSelectElement {
  return select instanceof HTMLSelectElement && [...select.options].some(isAgencyOption);
}

export function syncAgencyDropdowns(emitChange = false): void {
  for (const select of document.querySelectorAll('select')) syncAgencyDropdown(select, emitChange);
}

export function syncAgencyDropdown(select: unknown, emitChange = false): void {
  if (!isAgencyDropdown(select)) return;
  const previousValue = select.value;
  const options = [...select.options];
  for (const option of options.filter(isAgencyOption)) {
    option.hidden = option.disabled = !isAgencyAvailableInFilters(option.value);
    // Pages and their files take the name from its text, which stays.
    option.removeAttribute('label');
    if (needsLogin(appState.runtimeState[option.value as AgencyId] ?? {})) {
      option.label = `${option.text} (${t('session.loginNeeded')})`;
    }
  }
  const selected = select.selectedOptions[0];
  // A selection that can still be chosen stays. Otherwise "all" comes first, then the first
  // selectable option, and with neither the list shows nothing selected.
  if (selected && isSelectable(selected)) return;

  const fallback = options.find(option => option.value === 'all' && !option.disabled) ?? options.find(isSelectable);
  if (!fallback) {
    select.selectedIndex = -1;
    return;
  }
  select.value = fallback.value;
  // Listeners hear of a forced new value only if their page is active or the list lies outside any
  // page.
  if (emitChange && select.value !== previousValue && isOnScreen(select)) {
    select.dispatchEvent(new Event('change', { bubbles: true }));
  }
}

/** Pages add and rebuild their lists at any time, so the whole document is watched for new ones. */
export function initializeAgencyDropdownVisibility(): void {
  syncAgencyDropdowns();
  if (appState.agencyDropdownObserver) return;
  appState.agencyDropdownObserver = new MutationObserver(changes => {
    // One queued pass serves many changes. The pass itself sets only option attributes and the
    // selection, which neither observation reports, so it doesn't set itself off.
    if (appState.agencyDropdownSyncQueued || !changes.some(change => change.type === 'attributes' || bringsOptions(change))) return;
    appState.agencyDropdownSyncQueued = true;
    queueMicrotask(() => {
      appState.agencyDropdownSyncQueued = false;
      syncAgencyDropdowns(true);
    });
  });
  appState.agencyDropdownObserver.observe(document.body, { childList: true, subtree: true });
  // The login note in a label is translated text, so a new language has to rewrite it.
  appState.agencyDropdownObserver.observe(document.documentElement, { attributes: true, attributeFilter: ['lang'] });
}

function isAgencyOption(option: HTMLOptionElement): boolean {
  return Object.hasOwn(appState.agencies, option.value);
}

function isSelectable(option: HTMLOptionElement): boolean {
  return !option.hidden && !option.disabled;
}

function isOnScreen(select: HTMLSelectElement): boolean {
  const page = select.closest('.page');
  return !page || page.classList.contains('active');
}

function bringsOptions(change: MutationRecord): boolean {
  return [...change.addedNodes].some(node =>
    node instanceof Element && (node.matches('select, option') || node.querySelector('select, option') !== null));
}
