import type { Driver, FormAnswer } from './runner.ts';
import { type SignInTools, createFormScript, toInvalidScript } from './signInTools.ts';

export const pond5: Driver = {
  buildFormScript: createFormScript(takeStep, { button: '.LoginModal-mainButton' }),
  invalidScript: toInvalidScript(
    /incorrect|invalid|wrong|doesn.t match|not recognized|unable to log in|no account|does not match/i,
    'input[type=password]',
  ),
};

/** The sign-in is a dialog over the site's pages. */
function takeStep(page: SignInTools, username: string, password: string): FormAnswer | null {
  return page.signIn(username, password) ?? page.openOnce(/^log in$/i);
}
