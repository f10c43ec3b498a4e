import type { Driver, FormAnswer } from './runner.ts';
import { type SignInTools, createFormScript, toInvalidScript } from './signInTools.ts';

export const pond5: Driver = {
  buildFormScript: createFormScript(takeStep, { shownBy: 'layoutBox', codeTexts: ['verify it'] }),
  invalidScript: toInvalidScript(
    /incorrect|invalid|wrong|doesn.t match|not recognized|unable to log in|no account|try again|does not match/i,
    'input[type=password]',
  ),
  // A successful sign-in leaves its dialog standing for long.
  settleMs: 12_000,
};

/** The sign-in is a dialog over the site's pages, and its fields are in no form. */
function takeStep(page: SignInTools, username: string, password: string): FormAnswer {
  const passwordField = page.findShown('input[type=password]');
  const usernameField = page.findShown(
    '#inputLoginModalLogin, input[type=email], input[autocomplete=username], input[type=text]:not([id*=search i])',
  );
  if (passwordField && usernameField) {
    if (passwordField.dataset.vtFilled) return 'waiting';
    page.fillBoth(usernameField, username, passwordField, password);
    const dialog = passwordField.closest('.LoginModal, #loginSignupLightbox, form, [role=dialog]') ?? document;
    // The dialog's tabs have a "Log In" too.
    const submit = dialog.querySelector<HTMLElement>('.LoginModal-mainButton')
      ?? page.findShownByText('button:not([class*=switchTab i], [class*=switchTab i] *)', /^log in$/i, dialog);
    if (submit) submit.click();
    else page.pressEnter(passwordField);
    return 'password';
  }

  if (page.asksForCode()) return 'challenge';
  return page.openOnce(/^log in$/i) ? 'opening' : 'unknown';
}
