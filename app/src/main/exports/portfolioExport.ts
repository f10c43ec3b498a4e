/*
 * Has the portfolio reader make a CSV, for one agency or for several together, and passes the
 * bytes on to be saved under a dated name. The file is awaited before saving starts, so a failure
 * there ends the export without a dialog.
 */
import type { AppWindow } from '../../platform/types.ts';
import type { AgencyId, RuntimeState } from '../../shared/agencies.ts';
import { formatUtcDate } from '../../shared/calendar.ts';
import type { Reading } from '../figures/thread/models.ts';
import { saveExport } from './saveExport.ts';

/** Writes what one agency has into a file of the user's choice. */
export async function exportAgencyPortfolio(
  window: AppWindow, portfolio: Reading['portfolio'], agencyId: AgencyId,
): Promise<{ canceled: boolean }> {
  return save(window, `${agencyId}-portfolio`, await portfolio.createAgencyFile(agencyId));
}

/** Writes the files of all connected agencies, each once. */
export async function exportAllUniquePortfolio(
  window: AppWindow, portfolio: Reading['portfolio'], state: RuntimeState,
): Promise<{ canceled: boolean }> {
  // The login status plays no part: an agency that is enabled but logged out is still included.
  const agencyIds = Object.entries(state).filter(([, { enabled }]) => enabled).map(([agencyId]) => agencyId);
  return save(window, 'all-agencies-unique-portfolio', await portfolio.createUniqueFile(agencyIds));
}

function save(window: AppWindow, name: string, file: Uint8Array): Promise<{ canceled: boolean }> {
  // The offset and length matter, as the array may be a view of a larger buffer, whose other bytes
  // would otherwise be written too.
  const content = Buffer.from(file.buffer, file.byteOffset, file.byteLength);
  return saveExport(window, { name: `${name}-${formatUtcDate(new Date())}.csv`, content });
}
