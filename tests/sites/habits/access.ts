import { page, redirect, type Route, type SiteRequest } from '../site.ts';
import { among, between, EVERY_AGENCY, type Habit } from './habit.ts';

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

/** Not a request of a page's script. */
function isVisit({ method, headers }: SiteRequest): boolean {
  return method === 'GET' && headers['sec-fetch-dest'] === 'document';
}
