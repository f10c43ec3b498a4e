import type { Driver, FormAnswer } from './runner.ts';
import { type SignInTools, createFormScript, toInvalidScript } from './signInTools.ts';

export const depositphotos: Driver = {
  buildFormScript: createFormScript(takeStep, { shownBy: 'layoutBox' }),
  invalidScript: toInvalidScript(
    /incorrect|invalid|wrong|doesn.t match|not recognized|no account|does not match/i, 'input[type=password]',
  ),
  settleMs: 8000,
};

/** The page offers other sign-in services first; the form comes with "Login with Email". */
function takeStep(page: SignInTools, username: string, password: string): FormAnswer {
  const passwordField = page.findShown('input[type=password]');
  const usernameField = page.findShown(
    '#email, input[type=email], input[name=email i], input[name=login i], input[autocomplete=username]',
  );
  if (passwordField && usernameField) {
    if (passwordField.dataset.vtFilled) return 'waiting';
    page.fillBoth(usernameField, username, passwordField, password);
    const form = passwordField.closest('form, [role=dialog]') ?? document;
    const submit = form.querySelector<HTMLElement>('button[type=submit]')
      ?? page.findShownByText('button', /^(log ?in|sign ?in)$/i, form);
    if (submit) submit.click();
    else page.pressEnter(passwordField);
    return 'password';
  }

  if (page.asksForCode()) return 'challenge';
  return page.openOnce(/login with email/i) ? 'opening' : 'unknown';
}
