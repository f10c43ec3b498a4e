import { DAY_MS } from '../../../app/src/shared/calendar.ts';
import type { Sale } from '../contributor.ts';
import { among, between, DAILY_AGENCIES, draw, type Habit } from './habit.ts';

/** What the agencies do to their books. */
export const BOOK_HABITS: Record<string, Habit> = {
  'late sales': {
    does: 'lists one sale in three a day to four days late',
    sites: among(DAILY_AGENCIES, {
      books: ({ account, now }) => {
        account.sales = account.sales.filter(sale => sale.time + getDelay(sale) <= now);
      },
    }),
  },
  'no sales yet': {
    does: 'has sold and paid nothing before the fourth day',
    sites: among(DAILY_AGENCIES, {
      books: ({ account, startedAt }) => {
        account.sales = account.sales.filter(({ time }) => time > startedAt + 2 * DAY_MS);
        Object.assign(account, { payments: [], payouts: [] });
      },
    }),
  },
  'corrected amounts': {
    does: 'corrects the amount of one sale in five after two days',
    sites: among(DAILY_AGENCIES, {
      books: ({ account, now }) => {
        account.sales = account.sales.map(sale => {
          const isWrong = draw(sale, 2) < 0.2 && sale.amount > 0 && sale.time + 2 * DAY_MS > now;
          return isWrong ? { ...sale, amount: Math.round(sale.amount * 100 + 7) / 100 } : sale;
        });
      },
    }),
  },
  'corrections in the afternoon': {
    does: 'corrects the amounts of its latest sales in the afternoon of the second day',
    sites: among(DAILY_AGENCIES, {
      on: between(2, 2),
      books: ({ account, now, startedAt }) => {
        if (now > startedAt + DAY_MS) return;
        account.sales = account.sales.map(sale => (
          sale.time > startedAt && sale.amount > 0 ? { ...sale, amount: Math.round(sale.amount * 100 + 5) / 100 } : sale));
      },
      hasTwoUpdates: true,
    }),
  },
  'withdrawn sales': {
    does: 'takes one sale in seven back after three days, as if it had never been',
    sites: among(DAILY_AGENCIES, {
      books: ({ account, now, settledAt }) => {
        const checkedAt = Math.min(now, settledAt);
        account.sales = account.sales.filter(sale => draw(sale, 3) > 0.15 || sale.time + 3 * DAY_MS > checkedAt);
      },
    }),
  },
  'half of the sales': {
    does: 'leaves out the sales of every other file from the second to the fifth day, without a word',
    sites: among(DAILY_AGENCIES, {
      on: between(2, 5),
      books: ({ account }) => {
        account.sales = account.sales.filter(({ item }) => item.id % 2 === 0);
      },
      hides: entry => entry.startsWith('sale'),
    }),
  },
  'sales for nothing': {
    does: 'sets the amount of one sale in eight to zero after two days, and goes on listing it',
    sites: among(DAILY_AGENCIES, {
      books: ({ account, now }) => {
        account.sales = account.sales.map(sale => (
          draw(sale, 6) < 0.12 && sale.amount > 0 && sale.time + 2 * DAY_MS <= now ? { ...sale, amount: 0 } : sale));
      },
    }),
  },
  'refunds larger than sales': {
    does: 'takes back twice what one sale in ten has brought',
    sites: among(['getty', 'pond5', 'shutterstock'], {
      books: ({ account }) => {
        account.sales = account.sales.flatMap(sale => (sale.amount > 0 && draw(sale, 5) < 0.1
          ? [{ ...sale, time: sale.time + 1000, amount: -2 * sale.amount }, sale]
          : [sale]));
      },
    }),
  },
  'renamed products': {
    does: 'gives its products other names on the third day, also in what was sold before',
    sites: among(['adobe', 'depositphotos', 'dreamstime', 'pond5', 'getty'], {
      on: between(3, Infinity),
      books: ({ account }) => {
        account.sales = account.sales.map(({ offer, ...sale }) => {
          return { ...sale, offer: { ...offer, product: `${offer.product} Plus` } };
        });
      },
    }),
  },
  'sales of tomorrow': {
    does: 'dates its sales as on the other side of the world, where it is tomorrow already',
    sites: among(['depositphotos', 'dreamstime', 'pond5'], {
      books: ({ account }) => {
        account.sales = account.sales.map(sale => ({ ...sale, time: sale.time + 14 * 60 * 60 * 1000 }));
      },
    }),
  },
  'a wrong year': {
    does: 'dates one sale of last week a year ahead',
    sites: among(['depositphotos', 'dreamstime', 'pond5'], {
      books: ({ account, startedAt }) => {
        const index = account.sales.findLastIndex(({ time }) => time > startedAt - 7 * DAY_MS);
        const [sale] = account.sales.splice(index, 1);
        account.sales.unshift({ ...sale!, time: sale!.time + 365 * DAY_MS });
      },
    }),
  },
};

function getDelay(sale: Sale): number {
  return Math.max(0, Math.ceil(draw(sale, 1) * 12 - 8)) * DAY_MS;
}
