import type { AgencyId } from '../../shared/agencies.ts';
import { isAgencyId } from '../agencies.ts';

const MAX_TRACKER_ID_LENGTH = 80;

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
