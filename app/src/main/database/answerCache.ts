import type { Database } from 'better-sqlite3';
import { formatLocalDate, formatUtcDate } from '../../shared/calendar.ts';
import { getFiguresVersion } from './figuresVersion.ts';

interface KeptAnswer {
  value: unknown;
  storedAt: number;
}

/**
 * Keeps what a read model has worked out until it is old, another day begins, or sales or items have changed. When a refresh
 * has stored something else, such as an agency's own counts, `invalidate` has to be called. Pages get copies, because their
 * answers leave the thread. Inside the thread an answer is shared, and must not be changed.
 */
export function createAnswerCache(db: Database, { maxAgeMs = 30_000, maxAnswers = 40, now = Date.now } = {}) {
  const answers = new Map<string, KeptAnswer>();
  let state = '';
  let timer: NodeJS.Timeout | undefined;

  /** The answer under this key, worked out when there is none. An error is not kept. */
  function get<Answer>(key: string, workOut: () => Answer): Answer {
    // Pages read again right after midnight: "today" must then be the new day. Some models go by the days of UTC.
    const date = new Date(now());
    const currentState = [formatLocalDate(date), formatUtcDate(date), getFiguresVersion(db)].join();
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
