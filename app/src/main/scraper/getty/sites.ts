import { addresses } from '../../addresses.ts';
import type { AgencySite } from '../pages/site.ts';

const { contributor, accountManagement, public: publicOrigin } = addresses.agencies.getty;
const agency = { id: 'getty', name: 'Getty Images' } as const;

/** Where contributors upload. Its pages ask an interface of their own. */
export const contributorSite: AgencySite = { ...agency, origin: contributor };

/** The contributor's details and royalty statements. */
export const accountSite: AgencySite = { ...agency, origin: accountManagement };

/** iStock, where buyers find the items. */
export const publicSite: AgencySite = { ...agency, origin: publicOrigin, isPublic: true };
