import type { Driver, FormAnswer } from './runner.ts';
import { type SignInTools, createFormScript, toInvalidScript } from './signInTools.ts';

export const getty: Driver = {
  buildFormScript: createFormScript(takeStep, { shownBy: 'offsetParent', codeTexts: ['verify it'] }),
  invalidScript: toInvalidScript(
    /incorrect|invalid|wrong|doesn.t match|not recognized|unable to sign in|try again/i,
    'input[type=password], input[type=email]',
  ),
};

/** The site asks for the user name first and for the password on the next page, or for both at once. */
function takeStep(page: SignInTools, username: string, password: string): FormAnswer {
  const challenge = 'iframe[src*="captcha" i], iframe[src*="recaptcha" i], iframe[title*="captcha" i], '
    + '.g-recaptcha, [class*="captcha" i]';
  if (page.findShown(challenge)) return 'challenge';

  const passwordField = page.findShown('input[type=password]');
  const usernameField = page.findShown(
    'input[type=email], input[autocomplete=username], input[name*=user i], input[name*=email i], '
    + 'input[id*=user i], input[id*=email i], input[type=text]',
  );
  if (passwordField) {
    if (usernameField?.value === '') page.fill(usernameField, username);
    return sendOnce(passwordField, password, 'password');
  }
  if (usernameField) return sendOnce(usernameField, username, 'username');
  return page.asksForCode() ? 'challenge' : 'unknown';

  function sendOnce(field: HTMLInputElement, value: string, answer: FormAnswer): FormAnswer {
    if (field.dataset.vtFilled || page.isPasswordSent) return 'waiting';
    field.dataset.vtFilled = '1';
    page.fill(field, value);
    const submit = (field.form ?? document).querySelector<HTMLElement>('button[type=submit], input[type=submit]');
    (submit ?? page.findShown('button'))?.click();
    return answer;
  }
}
