import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, describe, mock, test } from 'node:test';

import { rewriteText } from '../../../../tests/sites/habits/habit.ts';
import { startSites } from '../../../../tests/sites/index.ts';
import { CHALLENGE, CODE_FORM, json, page, redirect, type Route, type Site } from '../../../../tests/sites/site.ts';
import { createClock, SPEED } from '../../../../tests/support/agencyRefresh.ts';
import { useUnseenBrowser } from '../../../../tests/support/unseenBrowser.ts';
import { endAllBrowsers } from '../../platform/browserProcess.ts';
import { createWindow, getWindows } from '../../platform/index.ts';
import { setUserDataFolder } from '../../platform/userData.ts';
import type { AgencyId, CredentialSaveResult } from '../../shared/agencies.ts';

const folder = mkdtempSync(join(tmpdir(), 'brindlemark-sign-in-habits-'));
const sites = await startSites();
useUnseenBrowser();
// The folder and the addresses are read when the modules load.
setUserDataFolder(folder);
process.env.BRINDLEMARK_ADDRESSES = sites.addressesFile;
const { getAgencies } = await import('../agencies/agencies.ts');
const { getAgencyState } = await import('../agencies/agencyState.ts');
const { verifyAndStoreCredentials } = await import('./autoLogin/index.ts');
const { getCredentialSummary } = await import('./credentialStore.ts');

for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});

// One browser serves all: each login clears the session, which needs no new browser as long as a window is open.
const session = 'persist:sign-in-habits';
for (const agency of Object.values(getAgencies())) agency.partition = session;
await createWindow({ session, background: true }).load('about:blank');

after(async () => {
  await endAllBrowsers();
  await sites.stop();
  rmSync(folder, { recursive: true });
});

interface Habit {
  title: string;
  /** The host of the sign-in page, and what it answers there. */
  host: string;
  routes: (site: Site) => Record<string, Route>;
  /** What becomes of details that the user has typed. When the site asks for more, the user then logs in by hand. */
  outcome: CredentialSaveResult['status'];
  /** How often the password was sent. Default 1. */
  passwords?: number;
}

const NAME_FIELD = '<input type="email" name="username">';
const PASSWORD_FIELD = '<input type="password" name="password">';

const HABITS: Partial<Record<AgencyId, Habit[]>> = {
  shutterstock: [{
    title: 'refuses in German',
    host: 'account',
    routes: () => ({ 'POST /login': () => showForm(NAME_FIELD + PASSWORD_FIELD, 'Das Passwort stimmt leider nicht.') }),
    outcome: 'notSaved',
  }, {
    title: 'takes the password only when its field is left, and closes its form when all are',
    host: 'account',
    routes: site => ({
      '/login': () => showForm(`${NAME_FIELD}<input type="password" onblur="form.password.value = value"><input type="hidden" name="password">
        <script>document.forms[0].addEventListener('focusout', event => event.relatedTarget ?? event.target.form.remove())</script>`),
      'POST /login': ({ form }) => redirect(site.getOrigin('contributor'), form.get('password') ? site.openSession() : {}),
    }),
    outcome: 'verified',
  }, {
    title: 'shows its form for new members above the login, and has something to say after that',
    host: 'account',
    routes: site => ({
      '/login': rewriteText(/height: 0;/, '')(site.hosts.account!['/login']!),
      'POST /login': () => redirect('/news', site.openSession()),
      '/news': () => page('Turn on two-step verification'),
    }),
    outcome: 'verified',
  }, {
    title: 'has no form, and a button beside the password that shows it',
    host: 'account',
    routes: site => ({
      '/login': () => page('Log in', `${NAME_FIELD}<br>${PASSWORD_FIELD}<button>Show</button><br><button id="send">Go on</button><script>
        send.onclick = async () => {
          const body = new URLSearchParams(Array.from(document.querySelectorAll('input'), field => [field.name, field.value]));
          await fetch('/login', { method: 'POST', body });
          location.assign('${site.getOrigin('contributor')}');
        };
      </script>`),
      'POST /login': () => ({ headers: site.openSession() }),
    }),
    outcome: 'verified',
  }, {
    title: 'has its fields in elements of its own',
    host: 'account',
    routes: site => ({
      '/login': () => page('Log in', `<form><x-field name="username"></x-field><x-field name="password"></x-field><button>Go on</button></form>
        <script>
          customElements.define('x-field', class extends HTMLElement {
            static formAssociated = true;
            connectedCallback() {
              const field = document.createElement('input');
              field.type = this.getAttribute('name') === 'password' ? 'password' : 'text';
              const internals = this.attachInternals();
              field.oninput = () => internals.setFormValue(field.value);
              this.attachShadow({ mode: 'open' }).append(field);
            }
          });
        </script>`),
      'POST /login': () => redirect(site.getOrigin('contributor'), site.openSession()),
    }),
    outcome: 'verified',
  }],
  depositphotos: [{
    title: 'takes some seconds to see that nobody is a robot',
    host: 'main',
    routes: site => ({
      '/login.html': () => showForm(`${NAME_FIELD}${PASSWORD_FIELD}<input type="checkbox" id="human" required>
        <script>setTimeout(() => { human.checked = true; }, ${4000 / SPEED})</script>`),
      'POST /login.html': () => redirect('/files.html', site.openSession()),
    }),
    outcome: 'verified',
  }, {
    title: 'wants to hear of each visitor that it is no robot',
    host: 'main',
    routes: () => ({ '/login.html': () => showForm(`${NAME_FIELD}${PASSWORD_FIELD}<input type="checkbox" required>`) }),
    outcome: 'verifiedWithUser',
    passwords: 0,
  }, {
    title: 'knows no such names',
    host: 'main',
    routes: () => ({ '/login.html': () => showForm(`<input name="username" pattern="\\d+">${PASSWORD_FIELD}`) }),
    outcome: 'notSaved',
    passwords: 0,
  }, {
    title: 'begins anew without a word',
    host: 'main',
    routes: () => ({ 'POST /login.html': () => redirect('/login.html') }),
    outcome: 'notSaved',
  }],
  pond5: [{
    title: 'shows everybody the page for members first, and refuses on the page for logging in',
    host: 'main',
    routes: () => ({
      '/my-recent-sales': () => page('My sales', `<script>setTimeout(() => location.replace('/'), ${3000 / SPEED})</script>`),
      'POST /login': () => json({ text: 'Das hat nicht geklappt.' }),
    }),
    outcome: 'notSaved',
  }, {
    title: 'has status 401 in the place of a page for members',
    host: 'main',
    routes: site => {
      const { '/': showHome, '/my-recent-sales': showSales } = site.hosts.main!;
      return {
        '/my-recent-sales': async request => (request.isSignedIn ? showSales!(request) : { ...await showHome!(request), status: 401 }),
        'POST /login': () => ({ ...json({ next: '/null' }), headers: { 'content-type': 'application/json', ...site.openSession() } }),
      };
    },
    outcome: 'verified',
  }, {
    title: 'asks for a code on a page that offers the login, too',
    host: 'main',
    routes: site => ({
      'POST /login': () => json({ next: '/code' }),
      '/code': rewriteText(/$/, CODE_FORM)(site.hosts.main!['/']!),
    }),
    outcome: 'verifiedWithUser',
  }, {
    title: 'has the visitor’s language in its addresses',
    host: 'main',
    routes: site => {
      const { '/': showHome, '/my-recent-sales': showSales } = site.hosts.main!;
      return {
        '/my-recent-sales': () => redirect('/es/my-recent-sales'),
        '/es/my-recent-sales': request => (request.isSignedIn ? showSales!(request) : redirect('/es/')),
        '/es/': showHome!,
        'POST /login': () => ({ ...json({ next: '/es/null' }), headers: { 'content-type': 'application/json', ...site.openSession() } }),
      };
    },
    outcome: 'verified',
  }],
  dreamstime: [{
    title: 'has something to say after a login',
    host: 'main',
    routes: site => ({ 'POST /login.php': () => redirect('/news', site.openSession()), '/news': () => page('New terms') }),
    outcome: 'verified',
  }, {
    title: 'shows its form again, with a challenge',
    host: 'main',
    routes: () => ({
      'POST /login.php': () => page('Sign in', `<form id="loginfrm"><input id="uname"><input id="pass" type="password"></form>${CHALLENGE}`),
    }),
    outcome: 'notSaved',
  }],
  getty: [{
    title: 'moves the form for the password in when it has the name',
    host: 'contributor',
    routes: site => ({
      '/sign-in': () => page('Sign in', `<div style="width: 400px; overflow: hidden"><div style="display: flex; width: 800px">
          <form style="width: 400px">${NAME_FIELD}<button>Next</button></form>
          <form style="width: 400px" method="post">${PASSWORD_FIELD}<input type="hidden" name="username"><button>Sign in</button></form>
        </div></div>
        <script>
          const [first, second] = document.forms;
          first.onsubmit = () => {
            second.username.value = first.username.value;
            first.parentElement.style.transform = 'translateX(-400px)';
            return false;
          };
        </script>`),
      'POST /sign-in': ({ form }) => (form.get('username') ? redirect('/', site.openSession()) : showForm(PASSWORD_FIELD, 'Incorrect password.')),
    }),
    outcome: 'verified',
  }, {
    title: 'asks for name and password on one page, and soon takes away what it says',
    host: 'contributor',
    routes: () => ({
      '/sign-in': () => showForm(NAME_FIELD + PASSWORD_FIELD),
      'POST /sign-in': () => showForm(NAME_FIELD + PASSWORD_FIELD, `Incorrect password.
        <script>setTimeout(() => document.querySelector('p').remove(), ${6000 / SPEED})</script>`),
    }),
    outcome: 'invalid',
  }, {
    title: 'begins anew without a word',
    host: 'contributor',
    routes: () => ({ 'POST /password': () => redirect('/anew'), '/anew': () => showForm('<label>Username <input></label>') }),
    outcome: 'notSaved',
  }, {
    title: 'is in trouble',
    host: 'contributor',
    routes: () => ({ 'POST /password': () => showForm(PASSWORD_FIELD, 'Something went wrong. Please try again.') }),
    outcome: 'notSaved',
  }, {
    title: 'does not know the name',
    host: 'contributor',
    routes: () => ({ 'POST /username': () => showForm(NAME_FIELD, 'Unbekannt.') }),
    outcome: 'notSaved',
    passwords: 0,
  }, {
    title: 'asks for a code in an ordinary field',
    host: 'contributor',
    routes: () => ({ 'POST /password': () => showForm('<label>Code from our e-mail <input name="digits"></label>') }),
    outcome: 'verifiedWithUser',
  }, {
    title: 'warns of wrong passwords while it checks one, and then asks for more',
    host: 'contributor',
    routes: () => ({
      'POST /password': () => showForm(PASSWORD_FIELD, `Wrong passwords lock the account.
        <script>setTimeout(() => location.assign('/more'), ${4000 / SPEED})</script>`),
      '/more': () => showForm('<input type="text" name="digits">', 'Your date of birth'),
    }),
    outcome: 'verifiedWithUser',
  }],
};

describe('a password is sent once, and saved unless the form comes back', () => {
  for (const [agencyId, habits] of Object.entries(HABITS) as [AgencyId, Habit[]][]) {
    for (const { title, host, routes, outcome, passwords = 1 } of habits) {
      test(`by a site of ${agencyId} that ${title}`, async () => {
        const site = sites[agencyId];
        site.speed = SPEED;
        const usual = site.hosts[host]!;
        site.hosts[host] = { ...usual, ...routes(site) };
        const username = `${title.replaceAll(/\W+/g, '-')}@ada.example`;
        const clock = createClock(site.contributor, () => getWindows().at(-1));
        const byHand = async () => ({ success: true, state: getAgencyState(agencyId) });
        const { status } = await verifyAndStoreCredentials(agencyId, username, 'typed', byHand, clock);
        site.hosts[host] = usual;
        const forms = site.requests.splice(0).map(({ form }) => form);

        assert.equal(status, outcome);
        assert.ok(clock.now() - site.contributor.now < 30_000, 'the user waits for it');
        assert.equal(getCredentialSummary(agencyId).username === username, outcome.startsWith('verified'));
        assert.equal(forms.filter(form => [...form.values()].includes('typed')).length, passwords);
        assert.ok(!forms.some(form => form.has('digits')), 'a code is for the user to type');
      });
    }
  }
});

function showForm(fields: string, text = '') {
  return page('Sign in', `<p>${text}</p><form method="post">${fields}<button type="submit">Go on</button></form>`);
}
