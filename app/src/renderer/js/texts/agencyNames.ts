import { AGENCY_NAMES, type AgencyId } from '../../../shared/agencies.ts';

export { NAMED_AGENCIES } from '../../../shared/agencies.ts';

export function getAgencyName(id: string): string {
  return Object.hasOwn(AGENCY_NAMES, id) ? AGENCY_NAMES[id as AgencyId] : id;
}
