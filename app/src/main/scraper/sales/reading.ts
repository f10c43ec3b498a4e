import type { AgencyConfig } from '../../../shared/agencies.ts';
import { createEarningsTransactionKey } from '../../database/assetDb/helpers.ts';
import type { DateRange, EarningsSyncState, RawEarningsTransaction } from '../../database/records.ts';
import { createAsking } from '../asking.ts';
import type { EarningsReadOptions, EarningsReadResult } from '../readers.ts';
import type { SalesAnswer } from './answers.ts';
import { getMonth, listPeriods, splitDays } from './stretches.ts';

type Days = SalesAnswer['read'];
type Read<Asked extends Days> = (asked: Asked, isNewest: boolean) => Promise<SalesAnswer | void>;

interface Part<Asked extends Days> extends Pick<SalesAnswer, 'lists' | 'edges'> {
  read: Asked;
  /** Under which years, months or days it is lacking, also when only a part of it is refused. Absent: those of this part. */
  names?: readonly string[];
  /** The latest sales are among them. Without these, the whole read fails when it has ended. */
  isNewest?: boolean;
  /** There may be nothing to show: when the site refuses it, nobody is told. */
  mayHaveNone?: (refused: Asked) => boolean;
}

export type SalesReading = ReturnType<typeof createSalesReading>;

/**
 * Reads sales part by part, such as months. What the site refuses of them costs itself alone, and is handed over as lacking when
 * it has shown another one after it, or all but that. But when it shows nothing at all, or not the latest sales, the read fails,
 * and what it has refused last doesn't count: it is out of order.
 */
export function createSalesReading(take: (answer: SalesAnswer) => void | Promise<void>) {
  const asking = createAsking('sales');
  const refused: SalesAnswer[] = [];
  let newestFailure: Error | null = null;
  let hasShownAny = false;

  async function handOver(answer: SalesAnswer): Promise<void> {
    await noteShown();
    await take(answer);
  }

  /** The site is well: what it has refused is lacking. */
  async function noteShown(): Promise<void> {
    hasShownAny = true;
    for (const answer of refused.splice(0)) await take(answer);
  }

  /** `read` gives the answer of the part, or hands over several itself. Returns whether the site has shown the part. */
  async function ask<Asked extends Days>(part: Part<Asked>, read: Read<Asked>): Promise<boolean> {
    return await show(part, read) || refuse(part);
  }

  /**
   * As `ask`, for a site that can be asked for any days. A single broken sale can keep all others from being shown: then it is
   * asked for the months of a longer time, and for the days of a shorter one.
   */
  async function askDays(part: Part<DateRange>, read: Read<DateRange>): Promise<boolean> {
    if (await show(part, read)) return true;
    const parts = splitDays(part.read);
    if (parts.length === 1 || asking.isOver()) return refuse(part);
    for (const [index, days] of parts.entries()) {
      const isNewest = index === 0 && part.isNewest;
      if (!await askDays({ ...part, read: days, isNewest }, read) && isNewest) return false;
    }
    return true;
  }

  async function show<Asked extends Days>(part: Part<Asked>, read: Read<Asked>): Promise<boolean> {
    const isShown = await asking.ask(getNames(part).join(', '), async () => {
      const answer = await read(part.read, part.isNewest ?? false);
      await (answer ? handOver(answer) : noteShown());
      return true;
    }, { always: part.isNewest });
    return isShown ?? false;
  }

  function refuse<Asked extends Days>(part: Part<Asked>): false {
    const { isNewest, mayHaveNone, read, lists } = part;
    const names = getNames(part);
    const lack = mayHaveNone?.(read) ? { lacking: [], doubtful: names } : { lacking: names.map(what => ({ what })) };
    // The next read asks for them anyway.
    if (isNewest) newestFailure = asking.getFailure();
    else refused.push({ read, ...(lists && { lists }), sales: [], ...lack, isRefused: true });
    return false;
  }

  /** To be called when all parts were asked for. */
  async function end(): Promise<void> {
    const failure = newestFailure ?? (hasShownAny ? null : asking.getFailure());
    if (failure) throw failure;
    await noteShown();
  }

  /** Whether the site has shown something after all that it has refused. */
  const isWell = (): boolean => refused.length === 0;

  return { ask, askDays, handOver, noteShown, isWell, end };
}

function getNames({ read, names, edges }: Pick<Part<Days>, 'read' | 'names' | 'edges'>): readonly string[] {
  if (names || typeof read === 'string') return names ?? [read as string];
  // Single days that are only whole with those around them are asked for again as a month.
  return listPeriods(edges ? { startDate: getMonth(read.startDate).startDate, endDate: getMonth(read.endDate).endDate } : read);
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
