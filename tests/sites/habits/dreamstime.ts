import { DAY_MS } from '../../../app/src/shared/calendar.ts';
import { getStage, type Item } from '../contributor.ts';
import { page } from '../site.ts';
import { type Habit, type HabitDay, rewrite, rewriteText } from './habit.ts';

/** What Dreamstime does with files that are new, or in review. */
export const DREAMSTIME_HABITS: Record<string, Habit> = {
  'files before their pages': {
    does: 'lists new files two days before they have a public page, and a day before there is a link to it',
    sites: {
      dreamstime: {
        pages: ({ now, account }) => {
          const isNew = (address: string, days: number): boolean => account.items.some(({ id, reviewedAt }) => (
            address.endsWith(String(id)) && reviewedAt > now - days * DAY_MS));
          return {
            '/account/online-files': rewrite(text => text.replace(/ href="([^"]*)"/g, (link, address: string) => (
              isNew(address, 1) ? '' : link))),
            '/:title': show => request => (isNew(request.path, 2) ? { ...page('Not found'), status: 404 } : show(request)),
          };
        },
        // Nothing but keywords, which are to be there on the last day.
        hides: () => false,
      },
    },
  },
  'disabled files': {
    does: 'has a list of files that it has disabled, with nothing but their numbers',
    sites: {
      dreamstime: {
        pages: () => ({
          '/account/disabled-files': () => () => page('Files', [1203, 1202].map(id => (
            `<div class="account-list__item">File ID ${id}</div>`)).join('')),
        }),
      },
    },
  },
  'a forbidden file': {
    does: 'answers with status 403 whenever it is asked for the page of one file',
    sites: {
      dreamstime: {
        trouble: ({ path }, day) => (path.endsWith(String(listOnline(day)[3]!.id)) ? { kind: 'status', status: 403 } : null),
        hides: () => false,
      },
    },
  },
  'full single pages': {
    does: 'has ten files and twenty sales, and neither pagers nor counters, as each list fits on one page',
    sites: {
      dreamstime: {
        books: ({ account, startedAt }) => {
          const items = listOnline({ account, now: startedAt }).slice(0, 10);
          account.sales = account.sales.filter(({ time }) => time <= startedAt).slice(0, 20)
            .map((sale, index) => ({ ...sale, item: items[index % items.length]! }));
          account.items = items;
        },
        pages: () => ({
          '/account/earnings-images': rewriteText(/<div class="account-pagination">.*?<\/div>/g, ''),
          '/account/online-files': rewriteText(/<div class="account-pagination.*?<\/div>/g, '<div class="account-list"></div>'),
        }),
      },
    },
  },
  'more in review than shown': {
    does: 'has two dozen old files in review until the third day, more than their list shows',
    sites: {
      dreamstime: {
        books: ({ account, startedAt }) => {
          for (const item of listOnline({ account, now: startedAt }).slice(-24)) item.reviewedAt = startedAt + 2 * DAY_MS;
        },
        // They are looked for once a week.
        hides: (entry, { account, startedAt }) => account.items.some(({ id, reviewedAt }) => (
          entry === `file ${id}` && reviewedAt === startedAt + 2 * DAY_MS)),
      },
    },
  },
};

/** Newest first. */
function listOnline({ account, now }: Pick<HabitDay, 'account' | 'now'>): Item[] {
  return account.items.filter(item => getStage(item, now) === 'online');
}
