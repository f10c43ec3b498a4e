import { toDay } from '../records/values.ts';
import { between, type Habit, rewrite, rewriteText } from './habit.ts';

/** What Adobe Stock does to the sales of a range of days, of which it tells how many they are. */
export const ADOBE_HABITS: Record<string, Habit> = {
  'a payment to come': {
    does: 'lists a payment whose date is still to come',
    sites: {
      adobe: {
        pages: () => ({
          '/insights/other-payments': rewriteText(/<table><\/table>/, `<table>
            <tr data-t="insights-other-payments-table-row">
              <td data-t="insights-other-payments-table-row-date">Pending</td>
              <td data-t="insights-other-payments-transaction-type">Content Licensing Payment</td>
              <td data-t="insights-other-payments-table-row-amount">US$12.00</td>
            </tr></table>`),
        }),
      },
    },
  },
  'no years before the first sale': {
    does: 'answers with status 500 to who asks for the year before the first sale, when the oldest file was there already',
    sites: {
      adobe: {
        books: ({ account }) => { account.items.at(-1)!.uploadedAt = Date.parse('2024-06-01'); },
        trouble: ({ path, query }) => {
          const isEmpty = path === '/insights/sales-earnings' && query.get('end_date')! < '2025-12';
          return isEmpty ? { kind: 'status', status: 500 } : null;
        },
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
            '/insights/sales-earnings': rewrite(text => text.replace(/(?<="dateStart":")[^"]+/, day => {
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
        pages: () => ({
          '/insights/sales-earnings': rewrite(text => text.replace(/(?<="total":)\d+/, count => String(Number(count) + 1))),
        }),
      },
    },
  },
  'times with an offset': {
    does: 'writes the times of sales with an offset from the third day on',
    sites: {
      adobe: {
        on: between(3, Infinity),
        pages: () => ({ '/insights/sales-earnings': rewriteText(/(?<="saleDate":"[^"]{19})\.000Z/g, '+00:00') }),
      },
    },
  },
};
