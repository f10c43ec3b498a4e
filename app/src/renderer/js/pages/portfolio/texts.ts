import { showPageMessage, type MessageKind } from '../../controls/pageMessage.ts';
import { findElement } from '../../elements.ts';
import { getTranslationValue, t } from '../../shell/translations.ts';
import { formatNumber, NO_VALUE, writeFrameRate } from '../../texts/formats.ts';

const MEGABYTE = 2 ** 20;
const GIGABYTE = 2 ** 30;
const SUCCESS_MS = 8000;

let statusTimer: number | undefined;
/** What the message on the page is about, such as a running search, so that the end of that can take it away. */
let statusOf: string | null = null;

export function tr(key: string, values?: Record<string, string>): string {
  return t(`portfolio.${key}`, values);
}

/** With decimals only where the figure has some. */
export function number(value: number | null | undefined): string {
  return formatNumber(value, [0, 3]);
}

export function fileSize(bytes: number | null): string {
  if (!bytes || !(bytes > 0)) return NO_VALUE;
  return bytes >= GIGABYTE ? `${formatNumber(bytes / GIGABYTE, 2)} GB` : `${formatNumber(bytes / MEGABYTE, 1)} MB`;
}

/** The figures name kinds and groups in English. What has no text, such as "3:2", is the same in every language. */
export function writeLabel(label: string): string {
  const text = getTranslationValue(`portfolio.labels.${label}`);
  return typeof text === 'string' ? text : writeFrameRate(label);
}

/** The page's one line of messages; no text hides it. What has gone well is said for a while only. */
export function setStatus(text = '', kind: MessageKind = 'info', about: string | null = null): void {
  clearTimeout(statusTimer);
  statusOf = about;
  showPageMessage(findElement('portfolio-status'), text, kind);
  if (text && kind === 'info') statusTimer = window.setTimeout(setStatus, SUCCESS_MS);
}

export function startWaiting(key: string): void {
  setStatus(tr(key), 'waiting', key);
}

/** Takes the message about this away, unless another has taken its place. */
export function endStatus(about: string): void {
  if (statusOf === about) setStatus();
}

/** Opens an item's page at its agency, in the user's own browser. */
export async function openExternal(address: string): Promise<void> {
  try {
    await window.api.openAgencyAsset(address);
  } catch (error) {
    setStatus((error as Error).message, 'error');
  }
}
