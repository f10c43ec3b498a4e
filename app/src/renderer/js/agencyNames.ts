import type { AgencyId } from '../../shared/agencies.ts';

/** The agencies as the pages with analytics name and order them; the names are the same in every language. */
const AGENCY_NAMES: Record<AgencyId, string> = {
  adobe: 'Adobe Stock',
  shutterstock: 'Shutterstock',
  getty: 'Getty / iStock',
  pond5: 'Pond5',
  depositphotos: 'Depositphotos',
  dreamstime: 'Dreamstime',
};

export const NAMED_AGENCIES = Object.entries(AGENCY_NAMES).map(([id, name]) => ({ id, name }));

export function getAgencyName(id: string): string {
  return Object.hasOwn(AGENCY_NAMES, id) ? AGENCY_NAMES[id as AgencyId] : id;
}
