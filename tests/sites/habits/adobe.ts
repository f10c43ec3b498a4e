import { DAY_MS } from '../../../app/src/shared/calendar.ts';
import { toDay } from '../records/values.ts';
import { between, type Habit, rewrite, rewriteText } from './habit.ts';

const SALES = '/insights/sales-earnings';
const BROKEN_DAY = '2026-02-14';
/** Some values in its data have two names, of which it uses one. */
const OTHER_NAMES: Record<string, string> = {
  originalName: 'original_name', media_type_id: 'contentType', thumbnailUrl: 'thumbnail_url', nbViews: 'nb_views',
  state_label: 'status',
};
const TOKYO_ZONE_MS = 9 * 60 * 60 * 1000;

/** What Adobe Stock does to the sales of a range of days, of which it tells how many they are. */
export const ADOBE_HABITS: Record<string, Habit> = {
  'a payment to come': {
    does: 'lists a payment whose date is still to come',
    sites: {
      adobe: {
        pages: () => ({
          '/insights/other-payments': rewriteText(/<table>/, `<table>
            <tr data-t="insights-other-payments-table-row">
              <td data-t="insights-other-payments-table-row-date">Pending</td>
              <td data-t="insights-other-payments-transaction-type">Content Licensing Payment</td>
              <td data-t="insights-other-payments-table-row-amount">US$12.00</td>
            </tr>`),
        }),
      },
    },
  },
  'payments asked for late': {
    does: 'has a page that asks for its payments by itself, and shows none until the answer comes',
    sites: {
      adobe: {
        pages: () => ({
          '/insights/other-payments': show => async request => {
            const answer = await show(request);
            const ask = "fetch(location + '&rows').then(answer => answer.text()).then(text => { document.body.innerHTML = text; })";
            return request.query.has('rows') ? answer : { ...answer, body: `<html lang="en-US"><body><script>${ask};</script>` };
          },
        }),
        trouble: ({ query }) => (query.has('rows') ? { kind: 'late', ms: 700 } : null),
      },
    },
  },
  'payments in złoty': {
    does: 'pays in złoty what belongs to no file, and writes it as in Poland',
    sites: {
      adobe: {
        pages: () => ({
          '/insights/other-payments': rewrite(text => text.replace(/(?:US)?\$([\d.,]+)/g, (_, amount: string) => (
            `${amount.replace(',', ' ').replace('.', ',')} zł`))),
        }),
      },
    },
  },
  'no years before the first sale': {
    does: 'answers with status 500 to who asks for the year before the first sale, when the oldest file was there already',
    sites: {
      adobe: {
        books: ({ account }) => { account.items.at(-1)!.uploadedAt = Date.parse('2024-06-01'); },
        trouble: ({ path, query }, { account }) => {
          const isEmpty = path === SALES && query.get('end_date')! < toDay(account.sales.at(-1)!.time);
          return isEmpty ? { kind: 'status', status: 500 } : null;
        },
      },
    },
  },
  'a broken day': {
    does: 'answers with status 500 to who asks for a range with one certain day',
    sites: {
      adobe: {
        trouble: ({ path, query }) => {
          const isBroken = path === SALES && query.get('start_date')! <= BROKEN_DAY && query.get('end_date')! >= BROKEN_DAY;
          return isBroken ? { kind: 'status', status: 500 } : null;
        },
        // The site's days end in the next morning.
        hides: entry => /^sale 2026-02-1[45]/.test(entry),
        silence: 'some',
      },
    },
  },
  'refused answers': {
    does: 'refuses its pages the sales that they ask for, on the first two days, so that they show none',
    sites: {
      adobe: {
        on: between(1, 2),
        trouble: ({ path, query }) => (path.startsWith('/late/') && query.has('end_date') ? { kind: 'status', status: 503 } : null),
        silence: 'all',
      },
    },
  },
  'no days before the first upload': {
    does: 'begins a range that is asked for with the day of the first upload',
    sites: {
      adobe: {
        pages: ({ account }) => {
          const firstDay = toDay(account.items.at(-1)!.uploadedAt);
          return {
            [SALES]: rewrite(text => text.replace(/(?<="dateStart":")[^"]+/, day => {
              return day < firstDay ? firstDay : day;
            })),
          };
        },
      },
    },
  },
  'a sale more': {
    does: 'counts a sale more than it lists',
    sites: {
      adobe: {
        isGenerous: true,
        pages: () => ({
          [SALES]: rewrite(text => text.replace(/(?<="total":)\d+/, count => String(Number(count) + 1))),
        }),
      },
    },
  },
  'other names for values': {
    does: 'calls the values in its data by their other names from the third day on',
    sites: {
      adobe: {
        on: between(3, Infinity),
        pages: () => ({
          '*': rewrite(text => text
            .replace(/"commissionAmount":([-\d.]+),"currencyCode":("\w+")/g, '"commission":{"amount":$1,"currency_code":$2}')
            .replace(/"(\w+)"(?=:)/g, (name, key: string) => (OTHER_NAMES[key] ? `"${OTHER_NAMES[key]}"` : name))),
        }),
      },
    },
  },
  'times with an offset': {
    does: 'writes the times of sales with an offset from the third day on',
    sites: {
      adobe: {
        on: between(3, Infinity),
        pages: () => ({ [SALES]: rewriteText(/(?<="saleDate":"[^"]{19})\.000Z/g, '+00:00') }),
      },
    },
  },
  'busy days without times': {
    does: 'sells two files so often in a day that they fill several pages, and tells only the days of its sales',
    sites: {
      adobe: {
        books: ({ account, now, startedAt }) => {
          const before = account.sales.filter(({ time }) => time < startedAt);
          const [sale, other] = [before[0]!, before.find(({ item }) => item !== before[0]!.item)!];
          const sales = Array.from({ length: 350 }, (_, index) => (
            { ...(index % 7 < index % 4 ? sale : other), time: startedAt - 2 * DAY_MS }));
          // In the afternoon, the site has the same day as the rest of the world.
          account.sales = [...account.sales, ...sales]
            .map(each => ({ ...each, time: (Math.floor(each.time / DAY_MS) + 0.6) * DAY_MS }))
            .filter(({ time }) => time < now).sort((a, b) => b.time - a.time);
        },
        pages: () => ({ [SALES]: rewriteText(/(?<="saleDate":"[^"]{10})T[^"]+/g, '') }),
      },
    },
  },
  'times in Tokyo': {
    does: 'writes the times of sales as they are in Tokyo, with their offset',
    sites: {
      adobe: {
        books: ({ account }) => {
          account.sales = account.sales.map(sale => ({ ...sale, time: sale.time + TOKYO_ZONE_MS }));
        },
        pages: ({ account }) => ({
          [SALES]: show => rewrite(text => text.replace(/(?<="saleDate":")[^"]+/g, toTokyoTime))(request => {
            const { sales } = account;
            // Which sales belong to a range is a matter of the site's own clock.
            account.sales = sales.map(sale => ({ ...sale, time: sale.time - TOKYO_ZONE_MS }));
            try {
              return show(request);
            } finally {
              account.sales = sales;
            }
          }),
        }),
      },
    },
  },
  'its last year only': {
    does: 'shows only the sales of its last year, and sells something on the fourth day, for the first time in 360 days',
    sites: {
      adobe: {
        books: ({ account, startedAt }) => {
          account.items.at(-1)!.uploadedAt = Date.parse('2024-06-01');
          account.payments = [];
          const [first, next] = [startedAt - 4 * DAY_MS, startedAt + 2 * DAY_MS];
          account.sales = account.sales.filter(({ time }) => (time > first && time < startedAt) || time > next)
            .map(sale => (sale.time > next ? sale : { ...sale, time: sale.time - 360 * DAY_MS }));
        },
        pages: ({ now }) => ({
          [SALES]: show => request => {
            const firstDay = toDay(now - 365 * DAY_MS);
            const query = new URLSearchParams(request.query);
            if (query.get('start_date')! < firstDay) query.set('start_date', firstDay);
            return show({ ...request, query });
          },
        }),
      },
    },
  },
  'sales that are only counted': {
    does: 'still counts two sales of last week, but no longer lists them from the second day on',
    sites: {
      adobe: {
        isGenerous: true,
        on: between(2, Infinity),
        pages: ({ account, startedAt }) => {
          const unlisted = account.sales.filter(({ time }) => time < startedAt - 3 * DAY_MS).slice(0, 2)
            .map(({ time }) => new Date(time).toISOString());
          return {
            [SALES]: changeState(({ sales }) => {
              sales.history = sales.history!.filter(({ saleDate }) => !unlisted.includes(saleDate));
            }),
          };
        },
      },
    },
  },
  'sales without a list': {
    does: 'tells nothing of its sales on the fourth day, only their number on the fifth, and shows a third of them on the sixth',
    sites: {
      adobe: {
        on: between(4, 6),
        isGenerous: true,
        silence: 'all',
        pages: ({ number }) => ({
          [SALES]: changeState(({ sales, view }) => {
            sales.history = sales.history!.filter((_, index) => number === 6 && index % 3 === 0);
            if (number > 4) return;
            delete sales.history;
            delete view.pagination;
          }),
        }),
      },
    },
  },
};

function toTokyoTime(time: string): string {
  return new Date(Date.parse(time) + TOKYO_ZONE_MS).toISOString().replace('.000Z', '+09:00');
}

function changeState(
  change: (state: { sales: { history?: { saleDate: string }[] }; view: { pagination?: object } }) => void,
) {
  return rewrite(text => {
    if (!text.startsWith('{')) return text;
    const state = JSON.parse(text);
    change(state.reduxState);
    return JSON.stringify(state);
  });
}
