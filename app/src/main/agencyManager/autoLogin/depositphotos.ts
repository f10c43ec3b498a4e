import type { Driver, FormAnswer } from './runner.ts';
import { type SignInTools, createFormScript, toInvalidScript } from './signInTools.ts';

export const depositphotos: Driver = {
  buildFormScript: createFormScript(takeStep),
  invalidScript: toInvalidScript(
    /incorrect|invalid|wrong|doesn.t match|not recognized|no account|does not match/i, 'input[type=password]',
  ),
  settleMs: 8000,
};

/** The page offers other sign-in services first; the form comes with "Login with Email". */
function takeStep(page: SignInTools, username: string, password: string): FormAnswer | null {
  return page.signIn(username, password) ?? page.openOnce(/login with email/i);
}
