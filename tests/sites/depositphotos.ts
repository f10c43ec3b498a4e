import { CHALLENGE, forMembers, type Hosts, page, redirect, type Site } from './site.ts';

const FORM = `<form method="post" action="/login.html">
  <input id="email" name="email"><input id="password" name="password" type="password">
  <button type="submit">Log In</button>
</form>`;

/** The form comes only when the user has chosen it over the other sign-in services. */
const CHOICE = `
  <button>Login with Another Service</button>
  <button id="withEmail">Login with Email</button>
  <script>
    document.querySelector('#withEmail').onclick = event => { event.target.outerHTML = ${JSON.stringify(FORM)}; };
  </script>`;

export function createDepositphotos(site: Site): Hosts {
  return {
    main: {
      '/': () => page('Stock photos'),
      '/home.html': () => page('Stock photos'),
      '/login.html': ({ isSignedIn }) => {
        if (isSignedIn) return redirect('/home.html');
        return page('Log in', site.asksFor === 'challenge' ? CHOICE + CHALLENGE : CHOICE);
      },
      'POST /login.html': ({ form }) => site.signIn(form.get('email'), form.get('password'), FORM, '/'),
      '/files.html': forMembers('/login.html', () => page('My files')),
    },
  };
}
