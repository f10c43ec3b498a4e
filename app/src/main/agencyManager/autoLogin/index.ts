import { clearSession } from '../../../platform/index.ts';
import { info } from '../../../platform/logger.ts';
import type { AgencyId, CredentialSaveResult, SessionResult } from '../../../shared/agencies.ts';
import { getAgency } from '../../agencies/agencies.ts';
import type { Clock } from '../../common/clock.ts';
import {
  type Credentials, getCredentials, getVainLogins, saveCredentials, setVainLogins,
} from '../credentialStore.ts';
import { noteSignIn } from '../sessionState.ts';
import { depositphotos } from './depositphotos.ts';
import { dreamstime } from './dreamstime.ts';
import { getty } from './getty.ts';
import { pond5 } from './pond5.ts';
import { type AutoLoginResult, type Driver, attemptAutoLogin as runDriver } from './runner.ts';
import { shutterstock } from './shutterstock.ts';

/** Null: the user logs in on the agency's own page. */
export const DRIVERS: Readonly<Record<AgencyId, Driver | null>> = {
  adobe: null, getty, shutterstock, pond5, depositphotos, dreamstime,
};

export const AUTO_LOGIN_AGENCIES: ReadonlySet<AgencyId> = new Set(
  (Object.keys(DRIVERS) as AgencyId[]).filter(id => DRIVERS[id]),
);

/**
 * After so many vain logins in a row the saved details wait until the user has logged in: a site may refuse them in words
 * that are not known here, and an update every hour would lock the account.
 */
const MOST_VAIN_LOGINS = 3;
/** Stands for the number of vain logins when the agency has clearly refused the details: they wait at once. */
const REFUSED = Infinity;

export async function attemptAutoLogin(agencyId: AgencyId, credentials: Credentials, clock?: Clock): Promise<AutoLoginResult> {
  const driver = DRIVERS[agencyId];
  if (!driver) return { status: 'error', message: 'Automatic login is not supported for this agency yet.' };
  noteSignIn(agencyId);
  return runDriver(agencyId, credentials, driver, clock);
}

export async function autoLoginWithStored(agencyId: AgencyId, clock?: Clock): Promise<AutoLoginResult> {
  const vainLogins = getVainLogins(agencyId);
  if (vainLogins >= MOST_VAIN_LOGINS) {
    const isRefused = vainLogins === REFUSED;
    const reason = isRefused ? 'the site refuses it' : `it was in vain ${vainLogins} times`;
    info(`[${agencyId}] The saved login waits until the user has logged in: ${reason}.`);
    return { status: isRefused ? 'invalid' : 'needsUser' };
  }
  const credentials = await getCredentials(agencyId);
  if (!credentials) return { status: 'noCredentials' };
  const result = await attemptAutoLogin(agencyId, credentials, clock);
  if (result.status === 'ok') setVainLogins(agencyId, 0);
  else info(`[${agencyId}] The saved login did not sign in: ${explain(result)}.`);
  if (result.status === 'invalid') setVainLogins(agencyId, REFUSED);
  if (result.status === 'needsUser') setVainLogins(agencyId, vainLogins + 1);
  return result;
}

/**
 * Saves the details only after a sign-in: with them, or by the user when the site asks for more. When the site may have refused
 * them, nothing is saved: the user may have signed in with others.
 */
export async function verifyAndStoreCredentials(
  agencyId: AgencyId, username: string, password: string, signInByHand: () => Promise<SessionResult>, clock?: Clock,
): Promise<CredentialSaveResult> {
  // In a session that is still signed in any details would pass.
  await clearSession(getAgency(agencyId).partition);
  const attempt = await attemptAutoLogin(agencyId, { username, password }, clock);
  if (attempt.status === 'error') return { success: false, ...attempt };
  if (attempt.status === 'invalid') return { success: false, status: 'invalid' };

  const isVerified = attempt.status === 'ok';
  if (!isVerified && !(await signInByHand()).success) return { success: false, status: 'cancelled' };
  if (attempt.status === 'needsUser' && attempt.isDoubtful) return { success: true, status: 'notSaved' };
  await saveCredentials(agencyId, username, password);
  return { success: true, status: isVerified ? 'verified' : 'verifiedWithUser' };
}

function explain(result: AutoLoginResult): string {
  if (result.status === 'error') return result.message;
  if (result.status === 'invalid') return 'the site refuses it';
  return result.status === 'needsUser' && result.isDoubtful ? 'the site may have refused it' : 'the site asks for more';
}
