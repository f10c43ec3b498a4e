/*
 * Defines habits that change how agency sites show what was sold. Most rewrite the text of a page
 * on its way out, by patterns that fit the markup of that site, and a few change the sales in the
 * account first. Where a habit is about one sale, findOlderSale chooses it and nameSale gives the
 * entry that hides compares with. The path "*" is used for changes to texts that may stand on any
 * page.
 */
import type { AgencyId } from '../../../app/src/shared/agencies.ts';
import { DAY_MS } from '../../../app/src/shared/calendar.ts';
import type { Sale } from '../contributor.ts';
import { toDateText } from '../records/depositphotos.ts';
import { toDay } from '../records/values.ts';
import { page } from '../site.ts';
import { among, between, DAILY_AGENCIES, type Habit, type HabitDay, rewrite, rewriteText, type Ways } from './habit.ts';

/** Of a file that is gone. Nothing but a text can say it. */
const NO_NUMBER = '' as unknown as number;

/** The pages with which the lists of sales begin. */
const LISTS: Partial<Record<AgencyId, string>> = {
  adobe: '/insights/sales-earnings', depositphotos: '/sales.html', dreamstime: '/account/earnings-images', pond5: '/my-financials',
  shutterstock: '/earnings',
};

/** What single sites do to their pages with sales. */
export const SALES_HABITS: Record<string, Habit> = {
  'no list before the first sale': {
    does: 'shows another page in place of the list of sales on the first day, if nothing was sold until then',
    sites: Object.fromEntries(Object.entries(LISTS).map(([id, path]): [string, Ways] => [id, {
      on: between(1, 1),
      isGenerous: true,
      books: ({ account }) => {
        // With a single sale the account is left alone, and pages below then replaces nothing
        // either.
        if (account.sales.length > 0) return;
        // Writes into the account that was passed in, as others hold it, but gives it new items.
        // Balance, payouts and downloads have to go along with the missing sales, or they would
        // contradict them.
        Object.assign(account, { balance: 0, payouts: [], items: account.items.map(item => ({ ...item, downloads: 0 })) });
      },
      // Every page of Adobe Stock has a state.
      pages: ({ account }) => (account.sales.length > 0 ? {} : {
        // Neither the usual answer nor the request is used, so the page is the same whatever was
        // asked for.
        [path]: () => () => page('Start selling', '<script>__react_context__ = { reduxState: {} };</script>'),
      }),
    }])),
  },
  'a sale without an amount': {
    does: 'shows "$NaN" for one sale',
    sites: among(DAILY_AGENCIES, {
      books: ({ account, startedAt }) => {
        // Changes the sale itself and not a copy. Once its amount is NaN, findOlderSale passes
        // over it, so a second call on the same account would spoil another sale.
        findOlderSale({ account, startedAt }).amount = Number.NaN;
      },
      // Looks for the NaN and does not ask findOlderSale again: as NaN > 0 is false, that would
      // name a different sale.
      hides: (entry, { account }) => account.sales.some(sale => Number.isNaN(sale.amount) && entry === nameSale(sale)),
    }),
  },
  'a sale without a date': {
    does: 'shows a dash in place of the date of one sale',
    sites: {
      depositphotos: {
        pages: day => {
          const { item: { id }, time } = findOlderSale(day);
          // The row is found by the file's number and the date, with any cell between them. The
          // cells before the date are only looked at, so the dash replaces nothing but the date.
          // Both paths need this, as the sale may stand on any page of the list.
          const date = new RegExp(`(?<=<td>\\s*${id} </td><td>[^<]*</td><td>\\s*)${toDateText(time)}`);
          return { '/sales.html': rewriteText(date, '-'), '/sales/page:number.html': rewriteText(date, '-') };
        },
        // Asking again gives the same sale here, since this habit leaves the amounts in the
        // account as they are.
        hides: (entry, day) => entry === nameSale(findOlderSale(day)),
      },
    },
  },
  'figures that never come': {
    does: 'never shows the figures since the account was opened',
    sites: {
      adobe: { pages: () => ({ '/': rewriteText(/figures\[\d\]\.textContent = /g, '') }) },
      pond5: { trouble: ({ path }) => (path === '/my-statistics' ? { kind: 'status', status: 500 } : null) },
    },
  },
  'numbers as texts': {
    does: 'writes the numbers in its data as texts from the third day on',
    sites: {
      adobe: {
        on: between(3, Infinity),
        // Puts quotes around a number that follows directly after one of these keys: "total":12.5
        // becomes "total":"12.5". Values that are texts already start with a quote and don't
        // match.
        pages: () => ({
          '*': rewrite(text => text.replace(/(?<="(?:id|commissionAmount|total|contentTotal|pages|page)":)-?[\d.]+/g, '"$&"')),
        }),
      },
    },
  },
  'blanks that hold words together': {
    does: 'has no-break spaces in its texts from the third day on',
    sites: among(['depositphotos', 'dreamstime'], {
      on: between(3, Infinity),
      pages: () => ({
        // Between two tags, and not in the code of a script.
        '*': rewrite(text => text.replace(/(?<=>\s*)[^\s<>][^<>=;{}"]*(?=<)/g, words => {
          // Replaces a space only if it has something other than a blank on both sides, so
          // indentation and line ends stay. The neighbours are not part of the match, so in "a b
          // c" both spaces are found.
          return words.replace(/(?<=\S) (?=\S)/g, '&nbsp;');
        })),
      }),
    }),
  },
  'amounts before the currency': {
    does: 'writes "0.35 USD" in place of "$0.35" from the third day on',
    sites: among(['adobe', 'depositphotos', 'dreamstime'], {
      on: between(3, Infinity),
      // A minus may stand before or behind the dollar sign: "-$0.35" and "$-0.35" both become
      // "-0.35 USD". The match has to end in a digit, so the full stop of a sentence stays behind
      // the currency and not within the number.
      pages: () => ({ '*': rewrite(text => text.replace(/(-?)(?:US)?\$(-?[\d.,]*\d)/g, '$1$2 USD')) }),
    }),
  },
  'a consent dialog': {
    does: 'asks for consent above its pages, with a table of cookies',
    sites: among(['adobe', 'depositphotos', 'dreamstime'], {
      pages: () => ({
        '*': rewriteText(/(?=<h1>)/, `<div role="dialog"><h2>We value your privacy</h2>
          <table><tr><th>Cookie</th><th>Kept for</th></tr><tr><td>_ga</td><td>2 years</td></tr></table>
          <button>Accept</button></div>`),
      }),
    }),
  },
  'a sum below the table': {
    does: 'adds up its sales in a last row',
    sites: {
      depositphotos: {
        // The first cell spans eight columns, which puts the sum into the ninth.
        pages: () => Object.fromEntries(['/sales.html', '/sales/page:number.html'].map(path => [
          path, rewriteText(/(?=<\/table>)/, '<tr><td colspan="8">Total</td><td>$12.300</td></tr>'),
        ])),
      },
    },
  },
  'nothing after the last page': {
    does: 'answers with status 404 to who asks for another page of sales than there are',
    sites: {
      depositphotos: {
        pages: ({ account: { sales, payments } }) => ({
          '/sales/page:number.html': show => request => {
            // A page has 25 rows, and payments take up rows as well as sales. Page 3 starts after
            // 50 rows, so it is there with 51 and missing with exactly 50. Without any rows, even
            // page 1 is answered with 404.
            const isThere = (Number(request.params.number) - 1) * 25 < sales.length + payments.length;
            return isThere ? show(request) : { ...page('Not found'), status: 404 };
          },
        }),
      },
    },
  },
  'a new column': {
    does: 'has another column before the amounts on the second and the third day, so that nobody can tell which they are',
    sites: {
      depositphotos: {
        on: between(2, 3),
        silence: 'all',
        // Header and rows have to get their cell at the same place, or the columns would shift
        // against their titles. The rows are known by an amount that is followed by a tax of
        // $0.000, and the cell goes before that amount.
        pages: () => Object.fromEntries(['/sales.html', '/sales/page:number.html'].map(path => [path, rewrite(text => text
          .replace('<th>Before tax', '<th>Region</th><th>Before tax')
          .replace(/(?=<td>\s*-?\$-?[\d.,]+ <\/td><td>\s*\$0\.000 <\/td>)/g, '<td>Worldwide</td>'))])),
      },
    },
  },
  'taxes with a minus': {
    does: 'has a column behind the amounts, takes taxes off, and rounds to cents',
    sites: {
      depositphotos: {
        // An amount of $0.350 with a tax of $0.000 becomes $0.37 with a tax of -$0.01. The
        // parameter named between is the markup between the two and hides the imported function in
        // here. The cell at the end goes to rows that close with a td, so a header of th cells
        // gets none.
        pages: () => Object.fromEntries(['/sales.html', '/sales/page:number.html'].map(path => [path, rewrite(text => text
          .replace(/\$([\d.]+) (<\/td><td>\s*)\$0\.000(?= )/g, (_, net: string, between: string) => (
            `$${(Number(net) + 0.02).toFixed(2)} ${between}-$0.01`))
          .replace(/(?<=<\/td>)(?=<\/tr>)/g, '<td>Worldwide</td>'))])),
      },
    },
  },
  'long dates': {
    does: 'writes the months in full from the third day on',
    sites: {
      depositphotos: {
        on: between(3, Infinity),
        pages: () => ({
          '*': rewrite(text => text.replace(/\b(\w{3})\.(\d+, 20\d\d)/g, (_, month: string, rest: string) => {
            // The first of the month is used just to get its long name, as every month has one.
            // Day and year are taken over from the text: "Feb.18, 2026" becomes "February 18,
            // 2026".
            return `${new Date(`${month} 1, 2026`).toLocaleDateString('en', { month: 'long' })} ${rest}`;
          })),
        }),
      },
    },
  },
  'search terms that come later': {
    does: 'tells only from the third day on what buyers searched for, also for older sales',
    sites: {
      dreamstime: {
        on: between(1, 2),
        // The words are removed on the first two days only, so from the third on they show for all
        // sales, older ones included.
        pages: () => ({ '/account/earnings-images': rewriteText(/Buyer searched for:[^<]*/g, '') }),
      },
    },
  },
  'sales of deleted files': {
    does: 'has deleted the files that sold first, and has no link to them where they were sold',
    sites: {
      dreamstime: {
        books: ({ account, startedAt }) => {
          // More than there are on the last page, and the same on every day.
          const firstSales = account.sales.filter(({ time }) => time < startedAt - 7 * DAY_MS).slice(-25);
          // A set, as one file may have several of these sales.
          const deleted = new Set(firstSales.map(({ item }) => item.id));
          // Files are removed by number, so this and the next step rely on the set having been
          // made while the sales still had theirs.
          account.items = account.items.filter(({ id }) => !deleted.has(id));
          // Goes through all sales and not just the 25, because a deleted file may have sold again
          // later. Sale and item are copied, so an item that is held elsewhere keeps its number.
          account.sales = account.sales.map(sale => (
            deleted.has(sale.item.id) ? { ...sale, item: { ...sale.item, id: NO_NUMBER } } : sale));
        },
        // Matches links with nothing behind "imageid=", as left by the sales changed above. Links
        // to files that still exist are kept.
        pages: () => ({ '/account/earnings-images': rewriteText(/<a href="[^"]*imageid="><img><\/a>/g, '') }),
      },
    },
  },
};

/**
 * Takes the first sale of the list that is more than three days older than the start and has a
 * positive amount. Sales made after the start can't match, so new ones don't change the choice.
 * There has to be such a sale, as the result is used without a check.
 */
function findOlderSale({ account, startedAt }: Pick<HabitDay, 'account' | 'startedAt'>): Sale {
  return account.sales.find(({ time, amount }) => time < startedAt - 3 * DAY_MS && amount > 0)!;
}

/**
 * Day and file make up the name, as in "sale 2026-02-18 812", so two sales of a file on one day
 * share it.
 */
function nameSale({ item, time }: Sale): string {
  return `sale ${toDay(time)} ${item.id}`;
}
