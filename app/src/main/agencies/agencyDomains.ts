import type { AgencyId } from '../../shared/agencies.ts';
import { addresses } from '../addresses.ts';

/** The base domains of an agency's sites. Each covers its subdomains too. */
export function getAgencyDomains(agencyId: AgencyId): string[] {
  return [...new Set(Object.values(addresses.agencies[agencyId]).map(getBaseDomain))];
}

export function getBaseDomain(address: string): string {
  return new URL(address).hostname.split('.').slice(-2).join('.');
}

/** Whether a page of these agencies lies there, in whatever subdomain. */
export function isAgencyHost(hostname: string, agencyIds = Object.keys(addresses.agencies) as AgencyId[]): boolean {
  return agencyIds.flatMap(getAgencyDomains).some(domain => `.${hostname}`.endsWith(`.${domain}`));
}
