import type { AgencyId } from '../../shared/agencies.ts';
import type { AgencyReader } from './readers.ts';

/** A reader is loaded when its agency is first read. */
const readers: Record<AgencyId, (() => Promise<AgencyReader>) | null> = {
  adobe: () => import('./adobe/index.ts'),
  pond5: () => import('./pond5/index.ts'),
  depositphotos: () => import('./depositphotos/index.ts'),
  dreamstime: () => import('./dreamstime/index.ts'),
  shutterstock: () => import('./shutterstock/index.ts'),
  // Getty has a refresh run of its own, which imports the reader itself.
  getty: null,
};

export async function getScraper(agencyId: AgencyId): Promise<AgencyReader> {
  const load = readers[agencyId];
  if (!load) throw new Error(`No scraper configured for agency: ${agencyId}`);
  return load();
}
