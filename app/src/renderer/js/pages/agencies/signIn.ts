import type { AgencyId, AgencyState, CredentialStatus } from '../../../../shared/agencies.ts';
import { createElement } from '../../elements.ts';
import { showAgencyMessage } from '../../shell/agencyActions.ts';
import { t } from '../../shell/translations.ts';
import { getAgencyName } from '../../texts/agencyNames.ts';
import { findAgencyRow } from './rows.ts';

/** What a sign-in, a sign-out or the saving of a login answers. */
export interface ActionResult {
  success?: boolean;
  message?: string;
  state?: AgencyState;
}

/** What the user has typed for an agency, and what the main process knows of a saved login. Never stored. */
interface SignInState {
  username: string;
  password: string;
  savedLogin?: 'asked' | Pick<CredentialStatus, 'hasCredentials' | 'username'>;
}

const HIDDEN_PASSWORD = '•'.repeat(8);

const signInStates = new Map<AgencyId, SignInState>();

export function createCredentialInputs(agencyId: AgencyId, disabled: boolean, signedIn: boolean): HTMLInputElement[] {
  const username = createInput(agencyId, 'username', disabled);
  const password = createInput(agencyId, 'password', disabled || signedIn);
  if (getSavedLogin(agencyId)) password.placeholder = HIDDEN_PASSWORD;
  if (signedIn) {
    username.readOnly = true;
    username.tabIndex = password.tabIndex = -1;
    password.value = '';
    password.ariaHidden = 'true';
  }
  // Not during a sign-out, whose login the main process is still deleting.
  if (!disabled) void findSavedLogin(agencyId);
  return [username, password];
}

/** Keeps the buttons of an agency without automatic sign-in in line with the others. */
export function createCredentialSpacer(): HTMLInputElement[] {
  return ['username', 'password'].map(() => createElement('input', {
    className: 'input agency-spacer', disabled: true, tabIndex: -1, ariaHidden: 'true',
  }));
}

/** Signs in with what was typed, else with the saved login, else in the agency's own window. */
export async function loginWithInputs(agencyId: AgencyId): Promise<ActionResult> {
  const state = getSignInState(agencyId);
  const username = state.username.trim();
  if (!username || !state.password) {
    const savedLogin = getSavedLogin(agencyId);
    if (!savedLogin && (username || state.password)) {
      showAgencyMessage(agencyId, sayOfAgency(agencyId, 'credentials.missing'), 'error');
      return {};
    }
    const result = await window.api.loginAgency(agencyId);
    // The row names the account in use, not one that was typed without its password.
    if (result.success && savedLogin) state.username = savedLogin.username;
    return result;
  }
  const result = await window.api.saveAgencyCredentials(agencyId, state.username, state.password);
  state.password = '';
  const isUnsaved = result.status === 'notSaved';
  // The message asks to leave both fields empty, or the user has logged in with another name.
  if (result.status === 'noEncryption' || isUnsaved) state.username = '';
  if (!result.success || isUnsaved) {
    showAgencyMessage(agencyId, result.advice ?? sayOfAgency(agencyId, `credentials.result.${result.status}`), 'error');
    // The result's own message is for the developer log.
    return { state: result.state };
  }
  state.savedLogin = { hasCredentials: true, username };
  return result;
}

export function logoutAndForget(agencyId: AgencyId): Promise<ActionResult> {
  signInStates.delete(agencyId);
  return window.api.logoutAgency(agencyId);
}

/** Logins at several agencies can run side by side, and their messages stand far from the rows. */
function sayOfAgency(agencyId: AgencyId, key: string): string {
  return `${getAgencyName(agencyId)}: ${t(key)}`;
}

function createInput(agencyId: AgencyId, name: 'username' | 'password', disabled: boolean): HTMLInputElement {
  const label = t(`credentials.${name}`);
  const input = createElement('input', {
    className: 'input', type: name === 'password' ? 'password' : 'text', name, placeholder: label, ariaLabel: label,
    autocomplete: 'off', autocapitalize: 'off', spellcheck: false, disabled, value: getSignInState(agencyId)[name],
  });
  input.addEventListener('input', () => { getSignInState(agencyId)[name] = input.value; });
  input.addEventListener('keydown', event => {
    // In the account name of a signed-in agency, Enter would sign it out.
    if (event.key !== 'Enter' || event.isComposing || input.readOnly) return;
    input.closest('.agency-row')?.querySelector('button')?.click();
  });
  return input;
}

async function findSavedLogin(agencyId: AgencyId): Promise<void> {
  const state = getSignInState(agencyId);
  if (state.savedLogin) return;
  state.savedLogin = 'asked';
  const savedLogin = await window.api.getAgencyCredentialStatus(agencyId).catch(() => null);
  // Meanwhile the user may have signed out, or in with another login.
  if (!savedLogin || signInStates.get(agencyId) !== state || state.savedLogin !== 'asked') return;
  state.savedLogin = savedLogin;
  if (!savedLogin.hasCredentials) return;
  state.username ||= savedLogin.username;
  const [username, password] = findAgencyRow(agencyId)?.querySelectorAll('input') ?? [];
  if (username) username.value = state.username;
  if (password) password.placeholder = HIDDEN_PASSWORD;
}

function getSavedLogin(agencyId: AgencyId) {
  const { savedLogin } = getSignInState(agencyId);
  return typeof savedLogin === 'object' && savedLogin.hasCredentials ? savedLogin : null;
}

function getSignInState(agencyId: AgencyId): SignInState {
  const known = signInStates.get(agencyId);
  if (known) return known;
  const state = { username: '', password: '' };
  signInStates.set(agencyId, state);
  return state;
}
