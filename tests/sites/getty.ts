import { CHALLENGE, forMembers, type Hosts, page, redirect, type Site } from './site.ts';

const USERNAME_FORM = `<form method="post" action="/username">
  <input name="username"><button type="submit">Next</button>
</form>`;
const PASSWORD_FORM = `<form method="post" action="/password">
  <input name="password" type="password"><button type="submit">Sign in</button>
</form>`;

export function createGetty(site: Site): Hosts {
  let username: string | null = null;
  return {
    contributor: {
      '/': forMembers('/sign-in', () => page('Contributor home')),
      '/sign-in': ({ isSignedIn }) => {
        if (isSignedIn) return redirect('/');
        return page('Sign in', site.asksFor === 'challenge' ? USERNAME_FORM + CHALLENGE : USERNAME_FORM);
      },
      'POST /username': ({ form }) => {
        username = form.get('username');
        return page('Sign in', PASSWORD_FORM);
      },
      'POST /password': ({ form }) => {
        return site.signIn(username, form.get('password'), PASSWORD_FORM, `${site.getOrigin('accountManagement')}/`);
      },
    },
    accountManagement: {
      '/': () => page('Your account'),
    },
    public: {
      '/': () => page('Stock images'),
    },
  };
}
