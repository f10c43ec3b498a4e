import { DAY_MS } from '../../../app/src/shared/calendar.ts';
import type { Account } from '../contributor/accounts.ts';
import { getStage, type Item } from '../contributor.ts';
import { TYPES } from '../depositphotos.ts';
import { getType } from '../records/depositphotos.ts';
import { ITEMS_PER_PAGE } from '../shutterstock.ts';
import { among, EVERY_AGENCY, type Habit, rewriteText, type Ways } from './habit.ts';

const REJECTED_PER_PAGE = 100;

/** The page that shows the balance, and what it is known by there. */
const BALANCES = {
  adobe: ['/', /cashout-available/g],
  depositphotos: ['/request-earnings.html', /Available to withdraw/],
  dreamstime: ['/account', /Current earnings/g],
  pond5: ['/my-recent-sales', /Arrange-right/g],
  shutterstock: ['/en/dashboard', /unpaidEarnings/g],
} as const;

/** What the contributor has at an agency. */
export const ACCOUNT_HABITS: Record<string, Habit> = {
  'a small account': {
    does: 'has three vectors and nothing else, and has sold nothing until the second day',
    sites: among(EVERY_AGENCY, {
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
  'no balance': {
    does: 'no longer shows the balance where it did',
    sites: Object.fromEntries(Object.entries(BALANCES).map(([id, [path, name]]): [string, Ways] => [id, {
      pages: () => ({ [path]: rewriteText(name, 'new') }),
      silence: 'some',
    }])),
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
      depositphotos: { books: keepFullPages(Object.entries(TYPES).map(([type, { pageSize }]) => [type, pageSize]), getType) },
      shutterstock: {
        books: keepFullPages(Object.entries(ITEMS_PER_PAGE), ({ file }) => (file.kind === 'video' ? 'video' : 'photo')),
      },
      dreamstime: {
        books: day => {
          keepFullPages([['file', 10]], () => 'file')(day);
          day.account.sales.splice(0, day.account.sales.length % 20);
        },
      },
    },
  },
};

/** Of each type's list, with so many files on a page. */
function keepFullPages(lists: [type: string, pageSize: number][], getFileType: (item: Item) => string): NonNullable<Ways['books']> {
  return ({ account, startedAt }) => {
    const surplus = lists.flatMap(([type, pageSize]) => {
      const items = listOnline(account, startedAt).filter(item => getFileType(item) === type);
      return items.slice(items.length - items.length % pageSize);
    });
    account.items = account.items.filter(item => !surplus.includes(item));
  };
}

function listOnline({ items }: Account, time: number): Item[] {
  return items.filter(item => getStage(item, time) === 'online');
}
