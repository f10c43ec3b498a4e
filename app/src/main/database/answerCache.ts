import type { Database } from 'better-sqlite3';
import { formatLocalDate } from '../calendar.ts';

interface KeptAnswer {
  value: unknown;
  storedAt: number;
}

const SELECT_STOCK = `
  SELECT
    (SELECT COUNT(*) FROM earnings), (SELECT MAX(id) FROM earnings),
    (SELECT COUNT(*) FROM assets), (SELECT MAX(id) FROM assets)`;

/**
 * What a read model has worked out, kept until it is old, another day begins, or sales or items have come or gone. A
 * refresh also changes rows in place; `invalidate` is for that. Pages get copies, because their answers leave the
 * thread. Inside the thread an answer is shared: whoever gets it only reads it.
 */
export function createAnswerCache(db: Database, { maxAgeMs = 30_000, maxAnswers = 40, now = Date.now } = {}) {
  const selectStock = db.prepare<[], (number | null)[]>(SELECT_STOCK).raw();
  const answers = new Map<string, KeptAnswer>();
  let state = '';
  let timer: NodeJS.Timeout | undefined;

  /** The answer under this key, worked out when there is none. An error is nobody's answer and is not kept. */
  function get<Answer>(key: string, workOut: () => Answer): Answer {
    // Pages read again right after midnight: "today" must then be the new day.
    const currentState = `${formatLocalDate(new Date(now()))} ${selectStock.get()}`;
    if (currentState !== state) answers.clear();
    state = currentState;
    dropOld();
    const kept = answers.get(key);
    if (kept) return kept.value as Answer;

    const value = workOut();
    if (answers.size >= maxAnswers) answers.delete(getOldest()![0]);
    answers.set(key, { value, storedAt: now() });
    dropInTime();
    return value;
  }

  function dropOld(): void {
    for (const [key, { storedAt }] of answers) {
      if (now() - storedAt >= maxAgeMs) answers.delete(key);
    }
  }

  /** Answers of pages that nobody looks at any more would hold their memory. */
  function dropInTime(): void {
    clearTimeout(timer);
    const oldest = getOldest();
    if (!oldest) return;
    timer = setTimeout(() => {
      dropOld();
      dropInTime();
    }, Math.max(oldest[1].storedAt + maxAgeMs - now(), 1)).unref();
  }

  function getOldest(): [string, KeptAnswer] | undefined {
    return answers.entries().next().value;
  }

  return { get, invalidate: () => answers.clear() };
}
