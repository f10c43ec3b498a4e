import { AGENCY_ORDER, type AgencyId } from '../../shared/agencies.ts';
import { ALLOWED_MEDIA, type MediaFilter } from '../../shared/sales.ts';

// What pages send is taken as far as it makes sense.

/** The value if it is one of the accepted ones, else the default, which is the first of them unless another is given. */
export function pick<Value>(accepted: readonly Value[], value: unknown, byDefault = accepted[0]!): Value {
  return accepted.find(known => known === value) ?? byDefault;
}

/** What an agency id stands for as a filter. */
export function sanitizeAgency(value: unknown): AgencyId | 'all' {
  return pick<AgencyId | 'all'>(AGENCY_ORDER, value, 'all');
}

/** The known agencies of a list; none stands for all. */
export function sanitizeAgencies(value: unknown): AgencyId[] {
  return Array.isArray(value) ? [...new Set(value)].filter(agency => AGENCY_ORDER.includes(agency)) : [];
}

export function sanitizeMedia(value: unknown): MediaFilter {
  return pick(ALLOWED_MEDIA, value);
}

/** Ends before a character that would have to be cut. */
export function cutText(text: string, mostUnits: number): string {
  const cut = new Intl.Segmenter().segment(text).containing(mostUnits);
  return cut ? text.slice(0, cut.index) : text;
}
