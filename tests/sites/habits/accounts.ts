import { DAY_MS } from '../../../app/src/shared/calendar.ts';
import type { Account } from '../contributor/accounts.ts';
import { getStage, type Item } from '../contributor.ts';
import { TYPES } from '../depositphotos.ts';
import { getType } from '../records/depositphotos.ts';
import { among, type Habit } from './habit.ts';

const REJECTED_PER_PAGE = 100;

/** What the contributor has at an agency. */
export const ACCOUNT_HABITS: Record<string, Habit> = {
  'a small account': {
    does: 'has three vectors and nothing else, and has sold nothing until the second day',
    sites: among(['adobe', 'depositphotos', 'dreamstime', 'pond5'], {
      books: ({ account, startedAt }) => {
        const vectors = listOnline(account, startedAt).slice(-3)
          .map(item => ({ ...item, file: { ...item.file, kind: 'vector' as const } }));
        account.items = vectors;
        account.payments = [];
        account.sales = account.sales.filter(({ time }) => time > startedAt + DAY_MS / 2)
          .map(sale => ({ ...sale, item: vectors[sale.item.id % vectors.length]! }));
      },
    }),
  },
  'full pages': {
    does: 'has lists that end with a full page',
    sites: {
      adobe: {
        books: ({ account, now }) => {
          const rejected = account.items.filter(item => getStage(item, now) === 'rejected');
          const { id, uploadedAt } = account.items.at(-1)!;
          account.items.push(...Array.from({ length: REJECTED_PER_PAGE - rejected.length }, (_, index) => (
            { ...rejected[0]!, id: id - index - 1, uploadedAt })));
        },
      },
      depositphotos: {
        books: ({ account, startedAt }) => {
          const surplus = Object.entries(TYPES).flatMap(([type, { pageSize }]) => {
            const items = listOnline(account, startedAt).filter(item => getType(item) === type);
            return items.slice(items.length - items.length % pageSize);
          });
          account.items = account.items.filter(item => !surplus.includes(item));
        },
      },
      dreamstime: {
        books: ({ account, startedAt }) => {
          const files = listOnline(account, startedAt);
          const surplus = files.slice(files.length - files.length % 10);
          account.items = account.items.filter(item => !surplus.includes(item));
          account.sales.splice(0, account.sales.length % 20);
        },
      },
    },
  },
};

function listOnline({ items }: Account, time: number): Item[] {
  return items.filter(item => getStage(item, time) === 'online');
}
