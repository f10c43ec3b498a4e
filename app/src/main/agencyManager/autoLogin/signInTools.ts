import { toPageScript } from '../../scraper/pages/pageScript.ts';
import type { PageTools } from '../../scraper/pages/pageTools.ts';
import type { Driver, FormAnswer } from './runner.ts';

interface SiteHabits {
  /** What tells whether the site shows an element: a box in the layout, or an `offsetParent`. */
  shownBy: 'layoutBox' | 'offsetParent';
  /** Texts of the site's own, besides the usual ones, with which it asks for a second sign-in step. */
  codeTexts?: string[];
}

interface SignInOptions extends SiteHabits {
  /** The agency's base domains: a password goes nowhere else. */
  ownDomains: string[];
  isPasswordSent: boolean;
}

export type SignInTools = ReturnType<typeof createSignInTools>;

/** A step of the sign-in, carried out in the page. */
type FormScript = (page: SignInTools, username: string, password: string) => FormAnswer;

/** Gives the text that runs the step in the page. */
export function createFormScript(step: FormScript, habits: SiteHabits): Driver['buildFormScript'] {
  return ({ username, password }, ownDomains, isPasswordSent) => (
    toPageScript(runStep, createSignInTools, { ...habits, ownDomains, isPasswordSent }, step, username, password));
}

/** The text that counts how often the page says that the details are wrong while their form is still there. */
export function toInvalidScript(texts: RegExp, formField: string): string {
  const count = `(document.body?.innerText ?? '').match(${new RegExp(texts, 'gi')})?.length ?? 0`;
  return `(document.querySelector(${JSON.stringify(formField)}) ? ${count} : 0)`;
}

/** Runs in the page. */
function runStep(
  page: PageTools, createTools: typeof createSignInTools, options: SignInOptions, step: FormScript, username: string,
  password: string,
): FormAnswer {
  const tools = createTools(page, options);
  if (options.isPasswordSent) {
    const passwordField = tools.findShown('input[type=password]');
    // The site shows its form again, perhaps with a challenge.
    if (passwordField && !passwordField.dataset.vtFilled) return 'waiting';
    if (!passwordField && tools.asksForCode()) return 'challenge';
  }
  return tools.hasChallenge() ? 'challenge' : step(tools, username, password);
}

/** Runs in the page. `vtFilled` and `vtOpened` mark in the agency's page what this sign-in has already done there. */
function createSignInTools(page: PageTools, { shownBy, codeTexts = [], ownDomains, isPasswordSent }: SignInOptions) {
  function isShown(element: HTMLElement): boolean {
    const isLaidOut = shownBy === 'offsetParent' ? element.offsetParent !== null : page.isShown(element);
    return isLaidOut && !(element as HTMLInputElement).disabled;
  }

  function findAllShown<E extends HTMLElement = HTMLElement>(selector: string, scope: ParentNode = document): E[] {
    return [...scope.querySelectorAll<E>(selector)].filter(isShown);
  }

  function findShownByText(selector: string, text: RegExp, scope?: ParentNode): HTMLElement | undefined {
    return findAllShown(selector, scope).find(element => text.test(page.text(element)!));
  }

  /**
   * A form is sent to its own address or to that of the pressed button, by its own method or by the button's. Sent before
   * the page's script listens, a form without a method would put the password into the address.
   */
  function secure(form: HTMLFormElement): void {
    const buttons = [...document.querySelectorAll('[formaction], [formmethod]')];
    const addresses = [form.getAttribute('action'), ...buttons.map(button => button.getAttribute('formaction'))];
    if (!addresses.every(staysAtHome)) throw new Error('The sign-in form leads to another site.');
    form.setAttribute('method', 'post');
    for (const button of buttons) button.setAttribute('formmethod', 'post');
  }

  function staysAtHome(address: string | null): boolean {
    if (!address) return true;
    const { protocol, hostname } = new URL(address, document.baseURI);
    if (protocol === 'javascript:') return true;
    const isSecure = protocol === 'https:' || hostname.endsWith('.localhost');
    return isSecure && ownDomains.some(domain => `.${hostname}`.endsWith(`.${domain}`));
  }

  function fill(field: HTMLInputElement, value: string): void {
    if (field.type === 'password' && field.form) secure(field.form);
    field.focus();
    // The page's framework may have put a setter of its own on the field.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, value);
    field.dispatchEvent(new Event('input', { bubbles: true }));
    field.dispatchEvent(new Event('change', { bubbles: true }));
  }

  return {
    isPasswordSent,

    findShown: <E extends HTMLElement = HTMLInputElement>(selector: string, scope?: ParentNode): E | undefined => {
      return findAllShown<E>(selector, scope)[0];
    },

    findShownByText,

    /** Whether the user can see a bot check. Ordinary pages hold small invisible frames of one, too. */
    hasChallenge: (): boolean => {
      const frames = 'iframe[src*="captcha-delivery" i], iframe[src*="datadome" i], iframe[src*="hcaptcha" i], '
        + 'iframe[src*="recaptcha" i][src*="bframe" i]';
      return [...document.querySelectorAll(frames)].some(frame => {
        const { width, height } = frame.getBoundingClientRect();
        return width > 50 && height > 50;
      });
    },

    asksForCode: (): boolean => {
      const text = (document.body?.innerText ?? '').toLowerCase();
      const usual = ['verification code', 'two-step', '2-step', 'authenticator', 'one-time', 'enter the code'];
      return [...usual, ...codeTexts].some(part => text.includes(part));
    },

    fill,

    /** Marks the form, so that later polls leave it alone. */
    fillBoth: (usernameField: HTMLInputElement, username: string, passwordField: HTMLInputElement, password: string): void => {
      passwordField.dataset.vtFilled = '1';
      fill(usernameField, username);
      fill(passwordField, password);
    },

    /** Presses the control that brings up the sign-in form, but only once on a page. */
    openOnce: (text: RegExp): boolean => {
      const control = findShownByText('button, a', text);
      if (!control || document.body.dataset.vtOpened) return false;
      document.body.dataset.vtOpened = '1';
      control.click();
      return true;
    },

    pressEnter: (field: HTMLInputElement): void => {
      const enter = { key: 'Enter', code: 'Enter', keyCode: 13, bubbles: true };
      field.dispatchEvent(new KeyboardEvent('keydown', enter));
    },
  };
}
