import type { Driver, FormAnswer } from './runner.ts';
import { type SignInTools, createFormScript, toInvalidScript } from './signInTools.ts';

export const getty: Driver = {
  buildFormScript: createFormScript(takeStep, { isNameFirst: true }),
  invalidScript: toInvalidScript(
    /incorrect|invalid|wrong|doesn.t match|not recognized|unable to sign in/i,
    'input[type=password], input[type=email]',
  ),
};

/** The site asks for the user name first and for the password on the next page, or for both at once. */
function takeStep(page: SignInTools, username: string, password: string): FormAnswer | null {
  const challenge = 'iframe[src*="captcha" i], iframe[src*="recaptcha" i], iframe[title*="captcha" i], '
    + '.g-recaptcha, [class*="captcha" i]';
  return page.findShown(challenge) ? 'challenge' : page.signIn(username, password);
}
