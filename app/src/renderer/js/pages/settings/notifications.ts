import type { NotificationRule, NotificationSettings } from '../../../../shared/notifications.ts';
import { findElement } from '../../elements.ts';
import { t } from '../../shell/translations.ts';
import { formatNumber } from '../../texts/formats.ts';

type Control = HTMLInputElement | HTMLSelectElement;

const STATUS_MS = 1800;

/** As the main process has stored them; none before the first answer. */
let settings: NotificationSettings | null = null;
let statusTimer: number | undefined;

/** The card on which the user chooses what becomes a notification. */
export function bindNotificationRules(): void {
  for (const rule of getRules()) {
    getControl(rule, 'enabled').addEventListener('change', () => updateRuleAvailability(rule));
  }
  findElement('notification-save-settings').addEventListener('click', () => void save());
  window.addEventListener('app:page-changed', ({ detail }) => {
    if (detail.page === 'settings' && !settings) void loadNotificationRules();
  });
}

export async function loadNotificationRules(): Promise<void> {
  try {
    settings = await window.api.getNotificationSettings();
    renderSettings(settings);
  } catch (error) {
    console.error('[notifications] Could not load settings:', error);
  }
}

async function save(): Promise<void> {
  try {
    // The empty form would take the place of what is stored.
    if (!settings) throw new Error('The stored settings have not been read.');
    settings = await window.api.saveNotificationSettings(collectSettings(settings));
    renderSettings(settings);
    showStatus('saved');
  } catch (error) {
    console.error('[notifications] Could not save settings:', error);
    showStatus('saveFailed');
  }
}

function renderSettings(shown: NotificationSettings): void {
  findElement<HTMLInputElement>('notification-native').checked = shown.nativeEnabled;
  for (const rule of getRules()) {
    const fields: Record<string, unknown> = shown[rule.dataset.rule as NotificationRule];
    for (const control of getControls(rule)) writeField(control, fields[control.dataset.setting!]);
    updateRuleAvailability(rule);
  }
}

/** With the values of rules that are switched off: they are there when the user comes back to them. */
function collectSettings(stored: NotificationSettings): NotificationSettings {
  const rules = getRules().map(rule => [rule.dataset.rule!, {
    ...stored[rule.dataset.rule as NotificationRule],
    ...Object.fromEntries(getControls(rule).map(control => [control.dataset.setting!, readField(control)])),
  }]);
  return {
    ...stored,
    enabled: true,
    nativeEnabled: findElement<HTMLInputElement>('notification-native').checked,
    ...Object.fromEntries(rules),
  };
}

function updateRuleAvailability(rule: HTMLElement): void {
  const isOn = (getControl(rule, 'enabled') as HTMLInputElement).checked;
  rule.classList.toggle('is-off', !isOn);
  for (const control of getControls(rule)) {
    if (control.dataset.setting !== 'enabled') control.disabled = !isOn;
  }
}

function writeField(control: Control, value: unknown): void {
  if (control.type === 'checkbox') (control as HTMLInputElement).checked = Boolean(value);
  else control.value = Array.isArray(value) ? value.join(', ') : String(value ?? '');
}

function readField(control: Control): unknown {
  if (control.type === 'checkbox') return (control as HTMLInputElement).checked;
  if (control.type === 'number') return Number(control.value);
  return control.type === 'text' ? parseNumbers(control.value) : control.value;
}

/** Commas separate the numbers. Where thousands have a point, 2.500 is one of them. */
function parseNumbers(text: string): number[] {
  const plain = formatNumber(10_000).includes('.') ? text.replace(/(?<=\d)\.(?=\d{3}\b)/g, '') : text;
  const numbers = plain.split(',').map(Number).filter(value => Number.isFinite(value) && value > 0);
  return [...new Set(numbers)].sort((one, other) => one - other);
}

function showStatus(key: 'saved' | 'saveFailed'): void {
  const status = findElement('notification-settings-status');
  status.textContent = t(`notifications.${key}`);
  status.classList.toggle('is-error', key === 'saveFailed');
  clearTimeout(statusTimer);
  statusTimer = window.setTimeout(() => { status.textContent = ''; }, STATUS_MS);
}

function getRules(): HTMLElement[] {
  return [...findElement('settings-notifications').querySelectorAll<HTMLElement>('[data-rule]')];
}

function getControls(rule: HTMLElement): Control[] {
  return [...rule.querySelectorAll<Control>('[data-setting]')];
}

function getControl(rule: HTMLElement, field: string): Control {
  return rule.querySelector<Control>(`[data-setting="${field}"]`)!;
}
