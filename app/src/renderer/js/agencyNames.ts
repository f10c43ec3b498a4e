/*
 * Offers the shared agency names as a list and by id, where an unknown id stands for itself.
 */
import { AGENCY_NAMES, type AgencyId } from '../../shared/agencies.ts';

export const NAMED_AGENCIES = Object.entries(AGENCY_NAMES).map(([id, name]) => ({ id, name }));

export function getAgencyName(id: string): string {
  return Object.hasOwn(AGENCY_NAMES, id) ? AGENCY_NAMES[id as AgencyId] : id;
}
