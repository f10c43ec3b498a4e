import type { AgencyId } from '../../shared/agencies.ts';
import { addresses } from '../addresses.ts';

/** The base domains of an agency's sites. Each covers its subdomains too. */
export function getAgencyDomains(agencyId: AgencyId): string[] {
  return [...new Set(Object.values(addresses.agencies[agencyId]).map(getBaseDomain))];
}

export function getBaseDomain(address: string): string {
  return new URL(address).hostname.split('.').slice(-2).join('.');
}

/** Whether the host belongs to one of these agencies: it is one of their domains, or a subdomain of one. */
export function isAgencyHost(hostname: string, agencyIds = Object.keys(addresses.agencies) as AgencyId[]): boolean {
  return agencyIds.flatMap(getAgencyDomains).some(domain => `.${hostname}`.endsWith(`.${domain}`));
}
