import type { AgencyId } from '../../shared/agencies.ts';
import { AGENCY_ORDER, sanitizeAgency } from '../portfolio/values.ts';
import type { Uploads } from './uploads.ts';

/** The value if it is one of the accepted ones, else the default. */
export function pick<Value>(accepted: readonly Value[], value: unknown, byDefault: Value): Value {
  return accepted.find(known => known === value) ?? byDefault;
}

/** The agency in force, and whether a batch went to it. */
export function pickAgency(
  { agency: agencyOf }: Uploads, value: unknown,
): { agency: AgencyId | 'all'; isWanted: (batch: number) => boolean } {
  const agency = sanitizeAgency(value);
  if (agency === 'all') return { agency, isWanted: () => true };
  const place = AGENCY_ORDER.indexOf(agency);
  return { agency, isWanted: batch => agencyOf[batch] === place };
}
