import type { AgencyId } from '../../shared/agencies.ts';
import type { AgencyReader } from './readers.ts';

/** A reader is loaded when its agency is first read. Getty Images has a run of its own, which knows its reader. */
const readers: Partial<Record<AgencyId, () => Promise<AgencyReader>>> = {
  adobe: () => import('./adobe/index.ts'),
  pond5: () => import('./pond5/index.ts'),
  depositphotos: () => import('./depositphotos/index.ts'),
  dreamstime: () => import('./dreamstime/index.ts'),
  shutterstock: () => import('./shutterstock/index.ts'),
};

export async function getScraper(agencyId: AgencyId): Promise<AgencyReader> {
  const load = Object.hasOwn(readers, agencyId) ? readers[agencyId] : undefined;
  if (!load) throw new Error(`No scraper configured for agency: ${agencyId}`);
  return load();
}
