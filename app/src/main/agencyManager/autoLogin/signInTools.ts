import { toPageScript } from '../../scraper/pages/pageScript.ts';
import type { PageTools } from '../../scraper/pages/pageTools.ts';
import type { Driver, FormAnswer } from './runner.ts';

interface SiteHabits {
  /** Whether it can ask for the user name on a page of its own, before the password. */
  isNameFirst?: boolean;
  /** Selectors, where the site is known to have its own. */
  passwordField?: string;
  button?: string;
}

interface SignInOptions extends SiteHabits {
  /** The agency's base domains: a password goes nowhere else. */
  ownDomains: string[];
  isPasswordSent: boolean;
}

export type SignInTools = ReturnType<typeof createSignInTools>;

/** A step of the sign-in, carried out in the page; null when that offers none. */
type FormScript = (page: SignInTools, username: string, password: string) => FormAnswer | null;

/** Gives the text that runs the step in the page. */
export function createFormScript(step: FormScript, habits: SiteHabits = {}): Driver['buildFormScript'] {
  return ({ username, password }, ownDomains, isPasswordSent) => (
    toPageScript(runStep, createSignInTools, { ...habits, ownDomains, isPasswordSent }, step, username, password));
}

/** The text that counts how often the page says that the details are wrong; null when their form is no longer there. */
export function toInvalidScript(texts: RegExp, formField: string): string {
  // A site in trouble says that something went wrong.
  const count = `(document.body?.innerText ?? '').replace(/went wrong/gi, '').match(${new RegExp(texts, 'gi')})?.length ?? 0`;
  return `(document.querySelector(${JSON.stringify(formField)}) ? ${count} : null)`;
}

/** Runs in the page. */
function runStep(
  page: PageTools, createTools: typeof createSignInTools, options: SignInOptions, step: FormScript, username: string,
  password: string,
): FormAnswer {
  const tools = createTools(page, options);
  // The site shows its form again, perhaps with a challenge.
  if (options.isPasswordSent && tools.passwordField && !tools.passwordField.dataset.vtFilled) return 'waiting';
  const isCodeWanted = !tools.passwordField && tools.asksForCode();
  return isCodeWanted || tools.hasChallenge() ? 'challenge' : step(tools, username, password) ?? 'unknown';
}

/** Runs in the page. `vtFilled` and `vtOpened` mark in the agency's page what this sign-in has already done there. */
function createSignInTools(page: PageTools, options: SignInOptions) {
  const { isNameFirst, ownDomains, isPasswordSent } = options;
  // A field that the keyboard passes over is a trap for robots, or waits for a later step.
  const passwordFields = findAllShown(
    options.passwordField ?? 'input[type=password]:not([autocomplete~=new-password i], [tabindex="-1"])',
  );
  // There can be a form for new members, too. If the button doesn't tell which is which, only the user can choose.
  const passwordField = passwordFields.findLast(field => isForLogin(findButton(field)))
    ?? (passwordFields.length === 1 ? passwordFields[0] : undefined);

  /**
   * What a page may need later, such as the form for new members or that for the next step, can lie in its layout unseen: folded up, or
   * outside of a box or of the page.
   */
  function isShown(element: Element): boolean {
    const { height, left, right, bottom } = element.getBoundingClientRect();
    for (let box = element.parentElement; box && box !== document.body; box = box.parentElement) {
      const view = box.getBoundingClientRect();
      const isFolded = box.clientHeight === 0 && box.scrollHeight > 0;
      if ((isFolded || left >= view.right || right <= view.left) && getComputedStyle(box).overflow !== 'visible') return false;
    }
    // An empty field can itself be transparent, with its label in its place. So can a trap for robots, but that is no higher than its border.
    const around = element.closest(':not(input)') ?? element;
    return height > 10 && left < innerWidth && right + scrollX > 0 && bottom + scrollY > 0
      && element.checkVisibility({ visibilityProperty: true }) && around.checkVisibility({ opacityProperty: true });
  }

  /** Also what a site's own elements keep to themselves, such as their fields. */
  function findAll<Found extends Element>(selector: string, scope: ParentNode = document): Found[] {
    return [...scope.querySelectorAll<Found>('*')].flatMap(element => [
      ...(element.matches(selector) ? [element] : []), ...(element.shadowRoot ? findAll<Found>(selector, element.shadowRoot) : []),
    ]);
  }

  function findAllShown(selector: string, scope?: ParentNode): HTMLInputElement[] {
    return findAll<HTMLInputElement>(selector, scope).filter(element => !element.disabled && isShown(element));
  }

  /** Right before the password: the page can have other fields, as for a search or for the address that gets its news. */
  function findUsernameField(): HTMLInputElement | undefined {
    const inputs = findAllShown('input:not([id*=search i], [tabindex="-1"])', passwordField?.form ?? document);
    const fields = inputs.filter(({ type }) => /text|email|password/.test(type));
    if (passwordField) return fields[fields.indexOf(passwordField) - 1];
    // "The code from our e-mail" is none.
    const known = fields.find(({ type, name, id, autocomplete, placeholder, labels }) => (
      /^(?!.*code).*(user|e-?mail)/is.test([type, name, id, autocomplete, placeholder, labels?.[0]?.textContent].join())));
    // After the password, any other field is for a code or the like.
    return known ?? (isPasswordSent ? undefined : fields[0]);
  }

  /** A button that is an input has its text as its value. */
  function isForLogin(button: HTMLButtonElement | undefined): boolean {
    return /^(log|sign) ?in$/i.test(page.text(button) || (button?.value ?? ''));
  }

  /** The button stands behind the field. A page's script can send the form from any kind of button. */
  function findButton(field: HTMLInputElement): HTMLButtonElement | undefined {
    const controls: Element[] = [...field.form?.elements ?? findAll('input, button')];
    const behind = controls.slice(controls.indexOf(field)) as HTMLButtonElement[];
    const buttons = behind.filter(({ type }) => type === 'submit' || type === 'button');
    const known = buttons.find(button => options.button && button.matches(options.button)) ?? buttons.find(isForLogin);
    if (known || options.button) return known;
    // One that shows the password stands beside it. Without a form, each of them passes for one that sends it.
    const { bottom } = field.getBoundingClientRect();
    const likely = [...buttons.filter(button => button.getBoundingClientRect().top >= bottom), ...buttons];
    return (field.form ? buttons : likely).find(({ type }) => type === 'submit') ?? likely[0];
  }

  /**
   * A form is sent to its own address or to that of the pressed button, by its own method or by the button's. Sent before
   * the page's script listens, a form without a method would put the password into the address.
   */
  function secure(field: HTMLInputElement): void {
    const form = field.form ?? (field.getRootNode() as Partial<ShadowRoot>).host?.closest('form');
    if (!form) return;
    const buttons = findAll('[formaction], [formmethod]');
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
    if (field.value === value) return;
    field.focus();
    // The page's framework may have put a setter of its own on the field.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, value);
    for (const type of ['input', 'keyup', 'change']) field.dispatchEvent(new Event(type, { bubbles: true, composed: type !== 'change' }));
    // Some forms take the value only when the field is left, and others close when all their fields are.
    for (const type of ['blur', 'focusout']) field.dispatchEvent(new FocusEvent(type, { bubbles: type === 'focusout', relatedTarget: field }));
  }

  function pressEnter(field: HTMLInputElement): void {
    const enter = { key: 'Enter', code: 'Enter', keyCode: 13, bubbles: true, composed: true };
    field.dispatchEvent(new KeyboardEvent('keydown', enter));
  }

  return {
    passwordField,

    findShown: (selector: string): HTMLInputElement | undefined => findAllShown(selector)[0],

    /** Whether the user can see a bot check. Ordinary pages hold small frames of one, too, and large ones that wait unseen. */
    hasChallenge: (): boolean => {
      const frames = 'iframe[src*="captcha-delivery" i], iframe[src*="datadome" i], iframe[src*="hcaptcha" i], '
        + 'iframe[src*="recaptcha" i][src*="bframe" i]';
      return [...document.querySelectorAll(frames)].some(frame => {
        const { width, height } = frame.getBoundingClientRect();
        return width > 50 && height > 50 && isShown(frame);
      });
    },

    /** Whether the site answers the password with the question for a code. Other pages can have such words, too. */
    asksForCode: (): boolean => {
      const texts = /verification code|two-step|2-step|authenticator|one-time (pass|code)|enter the code|verify it/i;
      return isPasswordSent && texts.test(document.body?.innerText);
    },

    /**
     * Fills the form and presses its button, or Enter where it has none; null without a form. A page can take a moment to see
     * that the fields are filled, or draw them anew: then the button is pressed at a later poll. A mark has the polls after that
     * leave it alone.
     */
    signIn: (username: string, password: string): FormAnswer | null => {
      const usernameField = findUsernameField();
      const field = isNameFirst ? passwordField ?? usernameField : usernameField && passwordField;
      if (!field) return null;
      // One field can serve for both, in turn.
      const answer = passwordField ? 'password' : 'username';
      if (isPasswordSent || field.dataset.vtFilled === answer) return 'waiting';

      if (passwordField) secure(passwordField);
      if (usernameField) fill(usernameField, username);
      if (passwordField) fill(passwordField, password);
      const button = findButton(field);
      // A bot check that asks nobody can be a box that ticks itself. Until then, the browser doesn't send the form.
      const unsent = 'form:has([type=checkbox]:invalid):not([novalidate]) :not([type=button], [formnovalidate])';
      if (!field.isConnected || button?.matches(`:disabled, ${unsent}`)) return 'opening';
      field.dataset.vtFilled = answer;
      if (button) button.click();
      else pressEnter(field);
      return answer;
    },

    /** Presses the control that brings up the sign-in form, but only once on a page. */
    openOnce: (text: RegExp): FormAnswer | null => {
      const controls = [...document.querySelectorAll<HTMLElement>('button, a')].filter(element => text.test(page.text(element)!));
      const control = controls.find(isShown);
      if (!control || document.body.dataset.vtOpened) return null;
      document.body.dataset.vtOpened = '1';
      control.click();
      return 'opening';
    },
  };
}
