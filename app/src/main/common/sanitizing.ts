import { AGENCY_ORDER, type AgencyId } from '../../shared/agencies.ts';
import { ALLOWED_MEDIA, type MediaFilter } from '../../shared/sales.ts';

// Pages can send anything. Where a value makes no sense, these functions take a default for it and report no error.

/** The value if it is one of the accepted ones, else the default, which is the first of them unless another is given. */
export function pick<Value>(accepted: readonly Value[], value: unknown, byDefault = accepted[0]!): Value {
  return accepted.find(known => known === value) ?? byDefault;
}

/** The agency to filter by; all of them when the value is no agency's id. */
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

/** The text up to this length, without a last character that would be cut in half, such as an emoji. */
export function cutText(text: string, mostUnits: number): string {
  const cut = new Intl.Segmenter().segment(text).containing(mostUnits);
  return cut ? text.slice(0, cut.index) : text;
}
