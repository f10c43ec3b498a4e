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
  // A bot check that asks nothing of the user still shows its badge, and can mark the button of the form as its own.
  const challenge = ':is([class*="captcha" i], iframe[src*="captcha" i], iframe[title*="captcha" i])'
    + ':not(button, :has(.grecaptcha-badge), .grecaptcha-badge, .grecaptcha-badge *)';
  return page.findShown(challenge) ? 'challenge' : page.signIn(username, password);
}
