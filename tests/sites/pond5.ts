import { CHALLENGE, CODE_FORM, forMembers, type Hosts, json, page, redirect, type Site, WRONG_DETAILS } from './site.ts';

/** The dialog lies over the site's pages. Its fields are in no form, and its tabs have a "Log In" too. */
const DIALOG = `
  <input id="headerSearch" type="text" placeholder="Search">
  <button id="open">Log In</button>
  <div class="LoginModal" hidden>
    <div class="LoginModal-switchTabs"><button>Log In</button><button>Sign Up</button></div>
    <div id="message"></div>
    <div id="fields">
      <input id="inputLoginModalLogin" placeholder="Email or Username"><input type="password" placeholder="Password">
      <button class="LoginModal-mainButton">Log In</button>
    </div>
  </div>
  <script>
    const [dialog, message, fields] = ['.LoginModal', '#message', '#fields'].map(each => document.querySelector(each));
    document.querySelector('#open').onclick = () => { dialog.hidden = false; };
    document.querySelector('.LoginModal-mainButton').onclick = async () => {
      const [username, password] = [...fields.querySelectorAll('input')].map(field => field.value);
      const answer = await fetch('/login', { method: 'POST', body: new URLSearchParams({ username, password }) });
      const { next, text, isFormOver } = await answer.json();
      if (next) location = next;
      else message.innerHTML = text;
      if (isFormOver) fields.remove();
    };
  </script>`;

export function createPond5(site: Site): Hosts {
  return {
    main: {
      '/': () => page('Stock footage', site.asksFor === 'challenge' ? DIALOG + CHALLENGE : DIALOG),
      'POST /login': ({ form }) => {
        if (!site.accepts(form.get('username'), form.get('password'))) return json({ text: WRONG_DETAILS });
        if (site.asksFor === 'code') return json({ text: CODE_FORM, isFormOver: true });
        const answer = json({ next: '/null' });
        return { ...answer, headers: { ...answer.headers, ...site.openSession() } };
      },
      '/null': () => ({ ...page('Not found'), status: 404 }),
      '/login': () => redirect('/'),
      '/my-recent-sales': forMembers('/', () => page('My recent sales')),
    },
  };
}
