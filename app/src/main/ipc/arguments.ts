import type { AgencyId } from '../../shared/agencies.ts';
import { isAgencyId } from '../agencies/agencies.ts';
import { isAgencyHost } from '../agencies/agencyDomains.ts';

const MAX_TRACKER_ID_LENGTH = 80;
const MAX_NOTIFICATION_ID_LENGTH = 100;
const MAX_ADDRESS_LENGTH = 2048;

export function requirePlainObject(value: unknown, name: string): Record<string, unknown> {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) throw new Error(`${name} must be an object.`);
  return value as Record<string, unknown>;
}

export function requireAgencyId(value: unknown): AgencyId {
  if (!isAgencyId(value)) throw new Error('Unknown agency.');
  return value;
}

export function requireRecordId(value: unknown, name = 'ID'): number {
  if (!Number.isSafeInteger(value) || (value as number) < 1) throw new Error(`${name} must be a positive integer.`);
  return value as number;
}

export function requireTrackerId(value: unknown): string {
  if (typeof value !== 'string' || value.length === 0 || value.length > MAX_TRACKER_ID_LENGTH) {
    throw new Error(`Tracker ID must be a non-empty string of at most ${MAX_TRACKER_ID_LENGTH} characters.`);
  }
  return value;
}

/** Null and the empty text stand for all notifications. */
export function requireNotificationId(value: unknown): string | null {
  const id = value ?? null;
  if (id !== null && (typeof id !== 'string' || id.length > MAX_NOTIFICATION_ID_LENGTH)) {
    throw new Error('Notification ID is invalid.');
  }
  return id;
}

/** The address of an item's page at its agency, as `URL` writes it. Any other address is refused. */
export function requireAssetAddress(value: unknown): string {
  if (typeof value !== 'string' || value.length > MAX_ADDRESS_LENGTH) {
    throw new Error(`Asset URL must be a string of at most ${MAX_ADDRESS_LENGTH} characters.`);
  }
  if (!URL.canParse(value)) throw new Error('Invalid asset URL');
  const { protocol, hostname, href } = new URL(value);
  if (protocol !== 'https:' || !isAgencyHost(hostname)) throw new Error('Unsupported asset URL');
  return href;
}
