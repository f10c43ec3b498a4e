import type { Driver, FormAnswer } from './runner.ts';
import { type SignInTools, createFormScript, toInvalidScript } from './signInTools.ts';

export const dreamstime: Driver = {
  buildFormScript: createFormScript(takeStep, { passwordField: '#loginfrm #pass', button: '#loginbtn' }),
  invalidScript: toInvalidScript(
    /incorrect|invalid|wrong|doesn.t match|not recognized|no account|does not match/i, '#loginfrm #pass',
  ),
  settleMs: 6000,
};

/**
 * The button does nothing before the site's own sign-in script has loaded, and that loads when the form first gets the
 * focus, which a hidden window never has.
 */
function takeStep(page: SignInTools, username: string, password: string): FormAnswer | null {
  const usernameField = page.findShown('#loginfrm #uname');
  return usernameField && !isReady(usernameField.dataset) ? 'opening' : page.signIn(username, password);

  /** The field's marks say when it got the focus (`vtFocusAt`), and when the script was found loaded (`vtReadyAt`). */
  function isReady(marks: DOMStringMap): boolean {
    const now = Date.now();
    if (!marks.vtFocusAt) {
      marks.vtFocusAt = String(now);
      usernameField!.dispatchEvent(new FocusEvent('focusin', { bubbles: true }));
      return false;
    }
    const isScriptLoaded = (performance.getEntriesByType('resource') as PerformanceResourceTiming[])
      .some(({ name, responseEnd }) => name.includes('/pages/auth/login/login.js') && responseEnd > 0);
    // Without the script it tries anyway after a while.
    if (!isScriptLoaded) return now - Number(marks.vtFocusAt) >= 8000;
    marks.vtReadyAt ??= String(now);
    return now - Number(marks.vtReadyAt) >= 300;
  }
}
