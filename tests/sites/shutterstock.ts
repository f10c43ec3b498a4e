import { CHALLENGE, forMembers, type Hosts, page, redirect, type Site } from './site.ts';

/** With the invisible badge of a challenge, which every ordinary sign-in page has. */
const FORM = `<form method="post" action="/login">
  <input name="username" placeholder="Email or username"><input name="password" type="password">
  <button type="submit">Log in</button>
</form>
<div class="grecaptcha-badge"><iframe src="/recaptcha/bframe" width="1" height="1"></iframe></div>`;

export function createShutterstock(site: Site): Hosts {
  const signInPage = `${site.getOrigin('account')}/login`;
  const startPage = `${site.getOrigin('contributor')}/`;
  return {
    account: {
      '/login': ({ isSignedIn }) => {
        if (isSignedIn) return redirect(startPage);
        return page('Log in', site.asksFor === 'challenge' ? FORM + CHALLENGE : FORM);
      },
      'POST /login': ({ form }) => site.signIn(form.get('username'), form.get('password'), FORM, startPage),
    },
    contributor: {
      '/': forMembers(signInPage, () => page('Contributor dashboard')),
    },
  };
}
