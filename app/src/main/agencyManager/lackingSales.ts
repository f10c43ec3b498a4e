import { warn } from '../../platform/logger.ts';
import { isOwnTrouble } from '../common/trouble.ts';
import type { SalesStore } from '../database/assetDb/salesStore.ts';
import type { Lacking, SalesList } from '../database/records.ts';
import { createAsking } from '../scraper/asking.ts';
import { isUrgent, listDue, LONGEST_ASKING_MS, LONGEST_SILENT_ASKING_MS, noteLacking } from '../scraper/lacking.ts';
import type { EarningsReadOptions, EarningsReadResult } from '../scraper/readers.ts';
import { getDays, isOfAnswer, isWithin, type SalesAnswer } from '../scraper/sales/answers.ts';
import { type Answered, type SalesUpdate, takeAnswer } from './salesAnswers.ts';

export type AskForSales = (asked: Pick<EarningsReadOptions, 'onAnswer' | 'only'>) => Promise<EarningsReadResult>;

/** Asks again for sales that are lacking. The new ones are already stored, so that a failure here costs none of them. */
export async function askForLacking(
  update: SalesUpdate, ask: AskForSales, { clock, isSpared }: Required<Pick<EarningsReadOptions, 'clock' | 'isSpared'>>,
): Promise<void> {
  const { agency, store, today, answered } = update;
  const startedAt = clock.now();
  const asking = createAsking(`${agency.id} lacking sales`);
  const refused: [Lacking, lookBack?: Lacking][] = [];
  try {
    for (const [{ kind, what }, longestMs] of listQuestions(store, today)) {
      const lookBack = kind === 'lookBack' ? { kind, what } : undefined;
      const only: Lacking = { kind: lookBack || kind === 'amounts' ? 'sales' : kind, what };
      if (answered.some(answer => isOfAnswer(only, answer, today)) || isSpared(only)) continue;
      // What isn't reached is still due with the next update.
      if (clock.now() - startedAt > longestMs) break;
      const answeredBefore = answered.length;
      const name = `${only.kind} of ${what}`;
      // It can be noted for several reasons.
      const isShown = !asking.isRefused(name) && await asking.ask(name, async () => {
        await ask({ only, onAnswer: answer => takeAnswer(update, limitAnswer(answer, what, store), lookBack) });
        return true;
      });
      if (isShown) noteShown(update, lookBack ?? only, answered.slice(answeredBefore));
      else refused.push([only, lookBack]);
    }
    // A site that is out of order has refused nothing.
    for (const [{ kind, what }, lookBack] of update.hasShownAny ? refused : []) {
      const lists = [kind as SalesList];
      await takeAnswer(update, { read: getDays(what), lists, sales: [], lacking: [{ what }], isRefused: true }, lookBack);
    }
  } catch (error) {
    if (isOwnTrouble(error)) throw error;
    warn(`[${agency.id}] What is lacking is not asked for any further:`, error);
  }
}

/** What is due, and how long after the beginning it is still asked for: first what the user is told of. */
function listQuestions(store: SalesStore, today: string): [Lacking, longestMs: number][] {
  // A site can be unable to show its oldest years. When it has refused many in a row, it is asked for nothing more.
  const notes = store.getNotes().sort((a, b) => b.what.localeCompare(a.what));
  const due = listDue(notes, today).filter(({ kind }) => kind !== 'history');
  const { urgent = [], others = [] } = Object.groupBy(due, note => (isUrgent(note, today) ? 'urgent' : 'others'));
  return [
    ...urgent.map((note): [Lacking, number] => [note, LONGEST_ASKING_MS]),
    ...[...store.findDoubtful(), ...others].map((each): [Lacking, number] => [each, LONGEST_SILENT_ASKING_MS]),
  ];
}

/** The site can have shown it in parts, of which only some are lacking now. */
function noteShown({ store, today }: SalesUpdate, { kind, what }: Lacking, parts: readonly Answered[]): void {
  const list = kind === 'lookBack' ? 'sales' : kind as SalesList;
  if (parts.some(({ lists, lacking }) => (lists?.includes(list) ?? true) && lacking.some(row => row.what === what))) return;
  const isEmpty = parts.every(part => part.isEmpty);
  store.setNotes(noteLacking(store.getNotes(), note => note.kind === kind && note.what === what, [], today, { isEmpty }));
}

/**
 * Without what is of other days than the single one that was asked for. Renamed sales would stand beside those stored, and what
 * can't be read would be asked for next, and then what is around that, through all years.
 */
function limitAnswer(answer: SalesAnswer, what: string, store: SalesStore): SalesAnswer {
  if (typeof answer.read === 'string' || what.length < 'YYYY-MM-DD'.length) return answer;
  const asked = getDays(what);
  return {
    ...answer,
    hasOthers: answer.hasOthers || answer.sales.length > 0,
    sales: answer.sales.filter(sale => isWithin(store.describe(sale).place ?? '', asked)),
    lacking: answer.lacking.filter(row => getDays(row.what).endDate >= asked.startDate && getDays(row.what).startDate <= asked.endDate),
  };
}
