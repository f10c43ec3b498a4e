import type { AppWindow } from '../../platform/types.ts';
import type { AgencyId, SessionResult } from '../../shared/agencies.ts';
import { getAgency } from '../agencies.ts';
import { updateAgencyState } from '../agencyState.ts';
import { debug, info, redactUrl } from '../logger.ts';
import { t } from '../translations.ts';
import { createSessionCheckWindow, isAuthenticatedPage } from './agencyWindows.ts';
import { loginAgency } from './login.ts';

/** Looks whether the stored session is still signed in, and signs in again when it is not. */
export async function checkAgencySession(agencyId: AgencyId): Promise<SessionResult> {
  const agency = getAgency(agencyId);
  let window: AppWindow | undefined;
  try {
    updateAgencyState(agencyId, { status: 'checking' });
    window = await createSessionCheckWindow(agency);
    debug(`[${agencyId}] Session check user agent:`, await window.getUserAgent());
    await window.load(agency.checkUrl);
    const address = window.getUrl();
    debug(`[${agencyId}] Session check ended on:`, redactUrl(address));

    if (isAuthenticatedPage(agency, address)) {
      const state = updateAgencyState(agencyId, { status: 'loggedIn' });
      return { success: true, sessionValid: true, message: t('session.valid', { agency: agency.name }), state };
    }
    updateAgencyState(agencyId, { status: 'loggedOut' });
    info(`[${agencyId}] Stored session expired.`);
    await window.close();
    return await loginAgency(agencyId, true);
  } catch (error) {
    return {
      success: false,
      sessionValid: false,
      message: t('session.checkFailed', { agency: agency.name }),
      state: updateAgencyState(agencyId, { status: 'error' }),
      error: (error as Error).message,
    };
  } finally {
    await window?.close();
  }
}
