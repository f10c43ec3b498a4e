import { CHALLENGE, forMembers, type Hosts, page, redirect, type Site } from './site.ts';

/** The button works when the sign-in script has loaded, and that loads when the form first gets the focus. */
const FORM = `<form id="loginfrm" method="post">
  <input id="uname" name="uname"><input id="pass" name="pass" type="password">
  <button id="loginbtn" type="button">Sign in</button>
  <button id="passemllink" type="button">E-mail me a sign-in link</button>
</form>
<script>
  loginfrm.addEventListener('focusin', () => {
    document.head.append(Object.assign(document.createElement('script'), { src: '/pages/auth/login/login.js' }));
  }, { once: true });
</script>`;

const SCRIPT = `document.querySelector('#loginbtn').onclick = () => document.querySelector('#loginfrm').submit();`;

export function createDreamstime(site: Site): Hosts {
  return {
    main: {
      '/': () => page('Stock photography'),
      '/login.php': ({ isSignedIn, query }) => {
        if (isSignedIn) return redirect(query.get('jump_to') ?? '/');
        return page('Sign in', site.asksFor === 'challenge' ? FORM + CHALLENGE : FORM);
      },
      'POST /login.php': ({ form, query }) => {
        return site.signIn(form.get('uname'), form.get('pass'), FORM, query.get('jump_to') ?? '/');
      },
      '/pages/auth/login/login.js': () => ({ headers: { 'content-type': 'text/javascript' }, body: SCRIPT }),
      '/account': forMembers('/login.php', () => page('My account')),
    },
  };
}
