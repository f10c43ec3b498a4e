import type { AgencyId } from '../shared/agencies.ts';
import { addresses } from './addresses.ts';

/** The base domains of an agency's sites. Each covers its subdomains too. */
export function getAgencyDomains(agencyId: AgencyId): string[] {
  const hosts = Object.values(addresses.agencies[agencyId]).map(address => new URL(address).hostname);
  return [...new Set(hosts.map(host => host.split('.').slice(-2).join('.')))];
}
