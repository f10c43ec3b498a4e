import type { AgencyId, AgencyState } from '../../shared/agencies.ts';
import { getAgencyState, updateAgencyState } from '../agencies/agencyState.ts';

/** How often the user has signed out of each agency. */
const signOuts = new Map<AgencyId, number>();

export interface SessionWork {
  /** Whether the user has signed out since the work began: a sign-out holds, whatever the work comes to. */
  isSignedOut(): boolean;
  /** Updates the agency's state, unless the user has signed out. */
  update(changes: Partial<AgencyState>): AgencyState;
}

/** For work that takes its time on an agency's session and then says what became of it. */
export function beginSessionWork(agencyId: AgencyId): SessionWork {
  const before = signOuts.get(agencyId);
  const isSignedOut = (): boolean => signOuts.get(agencyId) !== before;
  return {
    isSignedOut,
    update: changes => (isSignedOut() ? getAgencyState(agencyId) : updateAgencyState(agencyId, changes)),
  };
}

/** Before each sign-in: the site can let another account in, also when the attempt seems to have failed. */
export function noteSignIn(agencyId: AgencyId): void {
  updateAgencyState(agencyId, { isAccountKnown: false, otherAccount: null, updateProblem: null });
}

export function noteSignOut(agencyId: AgencyId): AgencyState {
  signOuts.set(agencyId, (signOuts.get(agencyId) ?? 0) + 1);
  return updateAgencyState(agencyId, { enabled: false, status: 'loggedOut', otherAccount: null, updateProblem: null });
}
