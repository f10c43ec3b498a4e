import { addresses } from '../../addresses.ts';
import type { AgencySite } from '../pages/site.ts';

declare global {
  /** What the site's pages know of the account. `_lpp` stands before their paths in another language. */
  const P5: { _userId?: string | number; _u?: string; _lpp?: string } | undefined;
}

export const site: AgencySite = {
  id: 'pond5', name: 'Pond5', origin: addresses.agencies.pond5.main, signedOutPath: '/',
};
