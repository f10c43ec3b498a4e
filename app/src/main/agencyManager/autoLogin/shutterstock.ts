import type { Driver, FormAnswer } from './runner.ts';
import { type SignInTools, createFormScript, toInvalidScript } from './signInTools.ts';

export const shutterstock: Driver = {
  buildFormScript: createFormScript(takeStep, { shownBy: 'offsetParent', codeTexts: ['verify it'] }),
  invalidScript: toInvalidScript(
    /incorrect|invalid|wrong|doesn.t match|not recognized|unable to (log|sign) in|no account|try again/i,
    'input[type=password]',
  ),
  // A successful sign-in leaves its form standing for long.
  settleMs: 12_000,
};

function takeStep(page: SignInTools, username: string, password: string): FormAnswer {
  const passwordField = page.findShown('input[type=password]');
  const usernameField = page.findShown(
    'input[type=email], input[autocomplete=username], input[name*=user i], input[name*=email i], '
    + 'input[id*=user i], input[id*=email i], input[type=text]',
  );
  if (!passwordField || !usernameField) return page.asksForCode() ? 'challenge' : 'unknown';
  if (passwordField.dataset.vtFilled) return 'waiting';

  page.fillBoth(usernameField, username, passwordField, password);
  const form = passwordField.form ?? usernameField.form ?? document;
  const submit = form.querySelector<HTMLElement>('button[type=submit], input[type=submit]');
  (submit ?? page.findShownByText('button', /log in|sign in/i))?.click();
  return 'password';
}
