import type { AgencyId } from '../../shared/agencies.ts';
import { ALLOWED_MEDIA, type MediaFilter } from '../../shared/sales.ts';
import { ALLOWED_AGENCIES } from './constants.ts';

/** The known agencies of a list; none stands for all. */
export function sanitizeAgencies(value: unknown): AgencyId[] {
  return Array.isArray(value) ? [...new Set(value)].filter(agency => ALLOWED_AGENCIES.includes(agency)) : [];
}

export function sanitizeMedia(value: unknown): MediaFilter {
  return ALLOWED_MEDIA.find(media => media === value) ?? 'all';
}
