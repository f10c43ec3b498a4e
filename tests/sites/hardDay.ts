import type { AgencyId } from '../../app/src/shared/agencies.ts';
import { createRandom, pick } from '../support/random.ts';
import { getStage } from './contributor.ts';
import type { Site, SiteRequest, Trouble } from './site.ts';

/** The shares of requests that fail, and before which the lists change. */
const FAILING = 0.05;
const CHANGING = 0.15;
/** How many sales and items are new during an update, at most. */
const NEW_SALES = 12;
const NEW_ITEMS = 3;
/** How many sales and items are taken off the lists during an update. */
const GONE_SALES = 1;
const GONE_ITEMS = 2;

const FAILURES: Trouble[] = [{ kind: 'drop' }, { kind: 'status', status: 500 }, { kind: 'status', status: 503 }];

type Change = (chance: number) => void;

/**
 * Hard days for a site: slow answers, some that fail, and lists that grow and shrink while they are read. Each `begin`
 * starts one. What was taken off the lists stays away, also when a test has put in the contributor of a later day.
 */
export function createHardDays(site: Site, agencyId: AgencyId, seed: number, onChange: () => void) {
  const gone = new Set<string>();
  const requestCounts = new Map<string, number>();
  let shownUntil = 0;

  function begin(): void {
    end();
    const changes = [...holdBackNews(), ...takeOff()];
    shownUntil = site.contributor.now;
    site.trouble = request => {
      const random = createRandom(seed + hashText(nameRequest(request)));
      if (random() < CHANGING && changes.length > 0) {
        const [change] = changes.splice(Math.floor(random() * changes.length), 1);
        change!(random());
        onChange();
      }
      return random() < FAILING ? pick(FAILURES, random) : { kind: 'late', ms: (100 + random() * 2900) / site.speed };
    };
  }

  function end(): void {
    site.trouble = null;
    removeGone();
  }

  /** New sales and items are held back at first. Then they come one by one, in their order. */
  function holdBackNews(): Change[] {
    const account = site.contributor.getAccount(agencyId);
    const isNewSale = ({ time }: { time: number }): boolean => time > shownUntil;
    const sales = account.sales.filter(isNewSale).slice(0, NEW_SALES);
    account.sales = account.sales.slice(sales.length);
    const items = account.items.filter(item => {
      return getStage(item, site.contributor.now) === 'online' && item.reviewedAt > shownUntil && item.downloads === 0;
    }).slice(0, NEW_ITEMS);
    account.items = account.items.filter(item => !items.includes(item));
    return [
      ...sales.map(() => () => { account.sales = [sales.pop()!, ...account.sales]; }),
      ...items.map(item => () => {
        account.items = [...account.items, item].sort((a, b) => b.uploadedAt - a.uploadedAt || b.id - a.id);
      }),
    ];
  }

  function takeOff(): Change[] {
    const { sales, items } = site.contributor.getAccount(agencyId);
    const takeSale: Change = chance => void gone.add(nameSale(pick(sales, () => chance)));
    const takeItem: Change = chance => void gone.add(String(pick(items, () => chance).id));
    const goneSales = Math.min(GONE_SALES, sales.length);
    return [...Array<Change>(goneSales).fill(takeSale), ...Array<Change>(GONE_ITEMS).fill(takeItem)].map(take => chance => {
      take(chance);
      removeGone();
    });
  }

  function removeGone(): void {
    const account = site.contributor.getAccount(agencyId);
    account.sales = account.sales.filter(sale => !gone.has(nameSale(sale)));
    account.items = account.items.filter(({ id }) => !gone.has(String(id)));
  }

  /** A request's address, and how often it was asked: requests that are made together come in any order. */
  function nameRequest({ method, host, path, query, form }: SiteRequest): string {
    // Some pages add a number to an address that is another each time. With it, no two days would be alike.
    const address = `${method} ${host}${path}?${query}&${form}`.replace(/0\.\d+/, '');
    const count = (requestCounts.get(address) ?? 0) + 1;
    requestCounts.set(address, count);
    return `${address} ${count}`;
  }

  return { begin, end };
}

function nameSale({ item, time, amount }: { item: { id: number }; time: number; amount: number }): string {
  return `${item.id} ${time} ${amount}`;
}

function hashText(text: string): number {
  return [...text].reduce((hash, character) => (Math.imul(hash, 31) + character.charCodeAt(0)) | 0, 7);
}
