/*
 * Defines habits for the pages and yearly statements of one agency, Pond5. Some change the text of
 * a page or the answer for a statement, others take sales, payments, payouts or files out of the
 * account before it is shown. Statements are addressed by year and month, where month 0 stands for
 * the whole year, so a habit that is about years has to look at that month too.
 */
import { DAY_MS } from '../../../app/src/shared/calendar.ts';
import { getStage } from '../contributor.ts';
import { type Habit, rewrite, rewriteText } from './habit.ts';

/** What Pond5 does with its statements, one for each year. */
export const POND5_HABITS: Record<string, Habit> = {
  'a lost month': {
    does: 'can’t make the statement of one month, nor one of the whole year',
    sites: {
      pond5: {
        // Month 0 is the whole year, written with one digit or two. The end of the path is part of
        // the pattern, so "/2026/10" is still answered.
        trouble: ({ path }) => (/\/2026\/(0|00|01)$/.test(path) ? { kind: 'status', status: 500 } : null),
        hides: entry => entry.startsWith('sale 2026-01'),
      },
    },
  },
  'page sizes before the years': {
    does: 'offers a choice of page sizes above that of the years',
    sites: {
      pond5: {
        // The pattern matches the empty place before the choice of years, so that one stays and
        // merely comes second.
        pages: () => ({
          '/my-financials': rewriteText(/(?=<select name="year">)/, `
            <select name="size"><option value="50">50</option><option value="2000">2000</option></select>`),
        }),
      },
    },
  },
  'an address for people': {
    does: 'names the contributor’s profile with "www", which its other addresses lack',
    sites: {
      pond5: {
        // The host is known from the request only, which is why this needs rewrite and its second
        // argument. What stands between the quote and "/artist/" is replaced, at the first such
        // link.
        pages: () => ({
          '/my-recent-sales': rewrite((text, { headers }) => text.replace(/(?<=")[^"]*(?=\/artist\/)/, `http://www.${headers.host}`)),
        }),
      },
    },
  },
  'a year without a statement': {
    does: 'offers a year in which nothing was sold, and has no statement of it',
    sites: {
      pond5: {
        // Adds the year at the end of a list in brackets: "[2026,2025]" becomes
        // "[2026,2025,2024]".
        pages: () => ({ '/my-financials': rewriteText(/(?<=\[20[\d,]*)(?=\])/, ',2024') }),
        trouble: ({ path }) => (path.includes('/2024/') ? { kind: 'status', status: 404 } : null),
      },
    },
  },
  'empty years': {
    does: 'has statements of months, but an empty file for each whole year',
    sites: {
      pond5: {
        // Reading the month as a number catches both "0" and "00". Other months go on to the usual
        // answer.
        pages: () => ({
          '/ajax/user-account/financials-sales-csv/:year/:month': show => request => (
            Number(request.params.month) === 0 ? { body: '' } : show(request)),
        }),
      },
    },
  },
  'files in review': {
    does: 'has no file online, and so no public profile, before the third day',
    sites: {
      pond5: {
        books: ({ account, now, number }) => {
          // Files in other stages stay, so the account is not empty on the first two days.
          if (number < 3) account.items = account.items.filter(item => getStage(item, now) !== 'online');
        },
      },
    },
  },
  'a single year': {
    does: 'offers this year’s statements only',
    sites: {
      pond5: {
        books: ({ account }) => {
          for (const list of [account.sales, account.payments, account.payouts]) {
            // The array is emptied and refilled in place, as assigning to list would change the
            // loop's variable and not the account. The cast is needed because the three lists hold
            // different types.
            list.splice(0, Infinity, ...list.filter(({ time }) => time > Date.parse('2026-01-01T00:00Z')) as never[]);
          }
        },
      },
    },
  },
  'a year of payouts only': {
    does: 'paid out twice in a year in which nothing was sold',
    sites: {
      pond5: {
        books: ({ account }) => {
          // The later payout comes first, and both go behind those that the account has.
          const payouts = ['2023-06-01', '2023-03-01'].map(day => ({ label: 'Payout', time: Date.parse(day), amount: 30 }));
          account.payouts.push(...payouts);
        },
      },
    },
  },
  'a new year': {
    does: 'sells nothing in a new year before the fifth day',
    sites: {
      pond5: {
        books: ({ account, startedAt }) => {
          account.payouts = [];
          // Sales from the start until three days after it are dropped. Those before the start
          // move back by 60 days, so one made 10 days before it is now 70 days old, and a gap
          // opens before the new year. Later sales keep their time.
          account.sales = account.sales.filter(({ time }) => time < startedAt || time > startedAt + 3 * DAY_MS)
            .map(sale => (sale.time < startedAt ? { ...sale, time: sale.time - 60 * DAY_MS } : sale));
        },
      },
    },
  },
};
