import type { AgencyConfig } from '../../../shared/agencies.ts';
import { createEarningsTransactionKey } from '../../database/assetDb/helpers.ts';
import type { EarningsSyncState, RawEarningsTransaction } from '../../database/records.ts';
import { createAsking } from '../asking.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type { EarningsReadResult } from '../records.ts';
import type { SalesAnswer } from './answers.ts';
import { listPeriods } from './stretches.ts';

/** When so many parts were refused and none was shown, the site is out of order. So a first import begins with the latest sales. */
const MOST_REFUSED_PARTS = 5;

interface Part extends Pick<SalesAnswer, 'read' | 'lists'> {
  /** Its name when it was lacking before. */
  what?: string;
  /** The latest sales are among them. Without these, the whole read fails when it has ended. */
  isNewest?: boolean;
}

export type SalesReading = ReturnType<typeof createSalesReading>;

/**
 * Reads sales part by part, such as months. What the site refuses of them costs itself alone, and is handed over as lacking when
 * it has shown another one after it, or all but that. But when it shows nothing at all, or not the latest sales, the read fails,
 * and what it has refused last doesn't count: it is out of order.
 */
export function createSalesReading(take: (answer: SalesAnswer) => void | Promise<void>, { hasShownAny = false } = {}) {
  const asking = createAsking('sales', Infinity);
  const refused: SalesAnswer[] = [];
  let newestFailure: Error | null = null;

  async function handOver(answer: SalesAnswer): Promise<void> {
    await noteShown();
    await take(answer);
  }

  async function noteShown(): Promise<void> {
    hasShownAny = true;
    for (const answer of refused.splice(0)) await take(answer);
  }

  /** `read` gives the answer of the part, or hands over several itself. Returns whether the site has shown the part. */
  async function ask({ isNewest = false, read: asked, what, lists }: Part, read: () => Promise<SalesAnswer | void>): Promise<boolean> {
    const names = what ? [what] : typeof asked === 'string' ? [asked] : listPeriods(asked);
    const isShown = await asking.ask(names.join(', '), async () => {
      const answer = await read();
      await (answer ? handOver(answer) : noteShown());
      return true;
    }, { always: isNewest });
    if (isShown) return true;
    if (isNewest) {
      // The next read asks for them anyway.
      newestFailure = asking.getFailure();
      return false;
    }
    refused.push({ read: asked, ...(lists && { lists }), sales: [], lacking: names.map(name => ({ what: name })), isRefused: true });
    if (!hasShownAny && refused.length >= MOST_REFUSED_PARTS) throw asking.getFailure()!;
    return false;
  }

  /** Whether all that was asked for was refused: what is lacking, or the whole site. */
  function isInDoubt(): boolean {
    return !hasShownAny && asking.getFailure() !== null;
  }

  /** To be called when all parts were asked for. */
  async function end(): Promise<void> {
    if (newestFailure ?? isInDoubt()) throw newestFailure ?? asking.getFailure()!;
    await noteShown();
  }

  return { ask, handOver, isInDoubt, end };
}

/** Makes the `getEarnings` of an agency. When nobody takes the answers, it returns their sales, each once. */
export function createEarningsReader<Window>(
  read: (
    scrapeWindow: Window, agency: AgencyConfig, syncState: Partial<EarningsSyncState>, options: EarningsReadOptions,
    reading: SalesReading,
  ) => Promise<Omit<EarningsReadResult, 'transactions'>>,
) {
  return async (
    scrapeWindow: Window, agency: AgencyConfig, syncState: Partial<EarningsSyncState> = {}, options: EarningsReadOptions = {},
  ): Promise<EarningsReadResult> => {
    const transactions = new Map<string, RawEarningsTransaction>();
    const reading = createSalesReading(options.onAnswer ?? (({ sales }) => {
      for (const sale of sales) transactions.set(createEarningsTransactionKey(sale), sale);
    }));
    const result = await read(scrapeWindow, agency, syncState, options, reading);
    await reading.end();
    return { transactions: [...transactions.values()], ...result } as EarningsReadResult;
  };
}
