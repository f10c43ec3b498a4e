import { AGENCY_ORDER, type AgencyId } from '../../../shared/agencies.ts';
import { sanitizeAgency } from '../../common/sanitizing.ts';
import type { Uploads } from './uploads.ts';

/** The agency in force, and whether a batch went to it. */
export function pickAgency(
  { agency: agencyOf }: Uploads, value: unknown,
): { agency: AgencyId | 'all'; isWanted: (batch: number) => boolean } {
  const agency = sanitizeAgency(value);
  if (agency === 'all') return { agency, isWanted: () => true };
  const place = AGENCY_ORDER.indexOf(agency);
  return { agency, isWanted: batch => agencyOf[batch] === place };
}
