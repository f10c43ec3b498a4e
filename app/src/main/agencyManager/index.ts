import type { AgencyId, AgencyTable, RuntimeState, ScrapeResult } from '../../shared/agencies.ts';
import { getAgencies } from '../agencies/agencies.ts';
import { getRuntimeState, hasLostState } from '../agencies/agencyState.ts';
import { scrapeAgencyUnlocked } from './refreshRun.ts';
import { runAgencyTask } from './taskQueue.ts';

export { loginAgency, logoutAgency, showLoginWindow } from './login.ts';
export { checkAgencySession } from './sessionCheck.ts';

export function getAgencyStates(): { agencies: AgencyTable; runtimeState: RuntimeState; isStateLost: boolean } {
  return { agencies: getAgencies(), runtimeState: getRuntimeState(), isStateLost: hasLostState() };
}

/** Refreshes the agency, after `prepare`, as soon as nothing else uses its session. */
export function scrapeAgency(
  agencyId: AgencyId, isUnattended: boolean, prepare: () => Promise<void>,
): Promise<ScrapeResult> {
  return runAgencyTask(agencyId, 'earnings', async () => {
    await prepare();
    return scrapeAgencyUnlocked(agencyId, undefined, isUnattended);
  });
}
