import { json, leadOn, page, redirect, type Route, type SiteRequest } from '../site.ts';
import { among, between, EVERY_AGENCY, type Habit, rewrite } from './habit.ts';

const NOTICE = `<div role="dialog" style="position: fixed; inset: 0">
  <p>We use cookies to tell people from robots. This site is protected by reCAPTCHA.</p>
  <form><select><option value="1">All</option><option value="2">Some</option></select>
  <button type="button" aria-label="Close">Accept</button></form><table><tbody><tr><td>Cookie</td></tr></tbody></table>
</div>`;

/** How sites treat their visitors. */
export const ACCESS_HABITS: Record<string, Habit> = {
  'two days closed': {
    does: 'answers everything with status 503 on the second and the third day',
    sites: among(EVERY_AGENCY, {
      on: between(2, 3),
      trouble: () => ({ kind: 'status', status: 503 }),
      silence: 'all',
    }),
  },
  'two days of works': {
    does: 'sends everybody to a notice on the second and the third day',
    sites: among(EVERY_AGENCY, {
      on: between(2, 3),
      pages: () => ({
        '*': () => ({ path }) => {
          if (path !== '/') return redirect('/');
          return page('We’ll be back soon', '<p>We are improving our site for you.</p>');
        },
      }),
      silence: 'all',
    }),
  },
  'a slow start': {
    does: 'fails the first request for each of its pages on a day',
    sites: among(EVERY_AGENCY, {
      trouble: ({ method, path }, { requests }) => {
        const same = requests.filter(request => request.method === method && request.path === path);
        return same.length === 1 ? { kind: 'status', status: 503 } : null;
      },
    }),
  },
  'an apology in data': {
    does: 'excuses itself, with status 200, to the first who asks for a list of uploads on a day',
    sites: among(['getty', 'shutterstock'], {
      pages: ({ requests }) => ({
        '*': show => request => {
          const isSame = ({ path, query }: SiteRequest) => path === request.path && String(query) === String(request.query);
          const isFirst = request.path.startsWith('/api/') && requests.filter(isSame).length === 1;
          return isFirst ? json({ error: 'Something went wrong' }) : show(request);
        },
      }),
    }),
  },
  'more than needed': {
    does: 'shows more on its pages than anybody can rely on',
    sites: among(EVERY_AGENCY, { isGenerous: true }),
  },
  'a notice above': {
    does: 'lays a notice about cookies over each of its pages',
    sites: among(['getty', 'pond5', 'shutterstock'], {
      pages: () => ({ '*': rewrite(text => text.replace(/(?<=^<!doctype.*<body>)/, NOTICE)) }),
    }),
  },
  'news in between': {
    does: 'shows its news once a day, in place of a page that is asked for',
    sites: among(EVERY_AGENCY, {
      pages: () => answerOnce(() => page('What’s new', '<p>Our new editor is here.</p><a href="/">Go on</a>')),
    }),
  },
  'a renewed session': {
    does: 'sends visitors around once a day, to renew their session',
    sites: among(EVERY_AGENCY, {
      pages: () => answerOnce(({ path, query }) => redirect(`${path}?${new URLSearchParams([...query, ['renewed', '1']])}`)),
    }),
  },
  'a session renewed elsewhere': {
    does: 'sends visitors to its page for logging in when an update begins and once in its middle, and that leads them on',
    sites: among(['adobe', 'depositphotos', 'dreamstime', 'shutterstock'], {
      pages: ({ requests }) => ({
        '*': show => async request => {
          const isRenewed = !isForLogin(request) && [1, 9].includes(requests.filter(each => !isForLogin(each)).length);
          const answer = await show({ ...request, isSignedIn: request.isSignedIn && !isRenewed });
          const next = isForLogin(request) && answer.headers?.location;
          return next ? leadOn({ speed: 20 }, next) : answer;
        },
      }),
    }),
  },
};

/** Once a day, when the update is well on its way. */
function answerOnce(answer: Route): Record<string, (show: Route) => Route> {
  let visits = 0;
  return {
    '*': show => request => {
      if (isVisit(request)) visits += 1;
      return isVisit(request) && visits === 4 ? answer(request) : show(request);
    },
  };
}

function isForLogin({ path }: SiteRequest): boolean {
  return /^\/(log|sign)-?in/.test(path);
}

/** Not a request of a page's script. */
function isVisit({ method, headers }: SiteRequest): boolean {
  return method === 'GET' && headers['sec-fetch-dest'] === 'document';
}
