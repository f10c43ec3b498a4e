import type { AgencyId, CredentialSaveResult } from '../../shared/agencies.ts';
import { updateAgencyState } from '../agencies/agencyState.ts';
import { AUTO_LOGIN_AGENCIES, verifyAndStoreCredentials } from '../agencyManager/autoLogin/index.ts';
import { deleteCredentials, getCredentialSummary, isEncryptionAvailable } from '../agencyManager/credentialStore.ts';
import { checkAgencySession, loginAgency, logoutAgency, showLoginWindow } from '../agencyManager/index.ts';
import { handleRequest } from '../common/channel.ts';
import type { Services } from '../services/index.ts';
import { refreshAgency } from '../services/refreshFollowUp.ts';
import { startAnew } from '../services/startAnew.ts';
import { requireMainWindowSender } from '../windows/senderRules.ts';
import { requireAgencyId, requirePlainObject } from './arguments.ts';

const MAX_USERNAME_LENGTH = 320;
const MAX_PASSWORD_LENGTH = 1024;

export function registerAgencyHandlers(services: Services): void {
  handleRequest('agency:login', (event, id) => {
    requireMainWindowSender(event, 'agency login');
    return loginAgency(requireAgencyId(id));
  });

  handleRequest('agency:save-credentials', async (event, id, username, password): Promise<CredentialSaveResult> => {
    requireMainWindowSender(event, 'save agency credentials');
    const agencyId = requireAgencyId(id);
    const details = requireSignInDetails(agencyId, username, password);
    if (!(await isEncryptionAvailable())) return { success: false, status: 'noEncryption' };

    const signInByHand = () => loginAgency(agencyId, { skipStored: true });
    const result = await verifyAndStoreCredentials(agencyId, details.username, details.password, signInByHand);
    if (!result.success) return result;
    return { ...result, state: updateAgencyState(agencyId, { enabled: true, status: 'loggedIn' }) };
  });

  handleRequest('agency:credential-status', (event, id) => {
    requireMainWindowSender(event, 'read agency credential status');
    const agencyId = requireAgencyId(id);
    return { ...getCredentialSummary(agencyId), supported: AUTO_LOGIN_AGENCIES.has(agencyId) };
  });

  handleRequest('agency:clear-credentials', (event, id): { success: true } => {
    requireMainWindowSender(event, 'clear agency credentials');
    deleteCredentials(requireAgencyId(id));
    return { success: true };
  });

  handleRequest('agency:logout', (event, id) => {
    requireMainWindowSender(event, 'agency logout');
    const logout = logoutAgency(requireAgencyId(id));
    // The agency no longer counts as connected, however long its session takes to be cleared.
    services.desktopWidget.notifyDataChanged();
    return logout;
  });

  handleRequest('agency:check-session', (event, id) => {
    requireMainWindowSender(event, 'check agency session');
    return checkAgencySession(requireAgencyId(id));
  });

  handleRequest('agency:show-login', (event, id) => {
    requireMainWindowSender(event, 'show the login window');
    return showLoginWindow(requireAgencyId(id));
  });

  handleRequest('agency:start-anew', (event, id) => {
    requireMainWindowSender(event, 'start an agency anew');
    return startAnew(requireAgencyId(id), services);
  });

  handleRequest('agency:scrape', async (event, id, options = {}) => {
    requireMainWindowSender(event, 'agency data refresh');
    const agencyId = requireAgencyId(id);
    const { isUnattended, hasNext } = requirePlainObject(options, 'Refresh options');
    const result = await refreshAgency(agencyId, services, {
      isUnattended: isUnattended === true, hasNext: hasNext === true,
    });
    // No page reads the data, and a first import has all items in it.
    return result.success ? { ...result, data: undefined } : result;
  });
}

export function requireSignInDetails(
  agencyId: AgencyId, username: unknown, password: unknown,
): { username: string; password: string } {
  if (!AUTO_LOGIN_AGENCIES.has(agencyId)) throw new Error('Automatic login is not supported for this agency yet.');
  if (!isText(username, MAX_USERNAME_LENGTH) || !username.trim()) throw new Error('Enter a username.');
  if (!isText(password, MAX_PASSWORD_LENGTH)) throw new Error('Enter a password.');
  return { username, password };
}

function isText(value: unknown, maximumLength: number): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= maximumLength;
}
