import type { AgencyId } from './records.ts';
import type { Readers } from './readers.ts';

/** A reader is loaded when its agency is first read. */
const readers: { [Id in AgencyId]?: () => Promise<Readers[Id]> } = {
  adobe: () => import('./adobe/index.ts'),
};

export async function getScraper<Id extends AgencyId>(agencyId: Id): Promise<Readers[Id]> {
  const load = Object.hasOwn(readers, agencyId) ? readers[agencyId] : undefined;
  if (!load) throw new Error(`No scraper configured for agency: ${agencyId}`);
  return load();
}
