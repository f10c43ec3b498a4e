import type { MessagePort } from 'node:worker_threads';
import BetterSqlite, { type Database } from 'better-sqlite3';

import { beginWork, finishWork } from '../../common/undisturbed.ts';
import { hideDisownedRecords } from '../../database/assetDb/disownedRecords.ts';
import type { ForgetOrder, Problem, Question, Reply, ThreadData } from './messages.ts';
import { createReadModels } from './models.ts';

type Models = Record<string, Record<string, (...args: unknown[]) => unknown>>;

/** How long a read waits for another program, such as a backup, to let go of the file. */
const BUSY_TIMEOUT_MS = 5000;

/** Answers one question after the other, each from one state of the database. */
export function answerQuestions(
  port: MessagePort, { database, marks }: ThreadData, createModels: (db: Database) => object = createReadModels,
): void {
  let store: ReturnType<typeof openStore> | null = null;

  port.on('message', (message: Question | ForgetOrder) => {
    if (message === 'forget') {
      for (const model of Object.values(store?.models ?? {})) model.invalidate?.();
      return;
    }
    if (beginWork(marks)) reply(message);
    finishWork(marks);
  });

  function reply({ id, model, method, args }: Question): void {
    try {
      const { models, read } = store ??= openStore();
      const answer = read(() => models[model]![method]!(...args));
      port.postMessage({ id, answer } satisfies Reply, getOwnMemory(answer));
    } catch (error) {
      port.postMessage({ id, problem: describe(error) } satisfies Reply);
    }
  }

  /** Its tables are there: the main process has opened the database before it asks. */
  function openStore() {
    const db = new BetterSqlite(database, { readonly: true, fileMustExist: true, timeout: BUSY_TIMEOUT_MS });
    const read = db.transaction((ask: () => unknown) => {
      hideDisownedRecords(db);
      return ask();
    });
    return { models: createModels(db) as Models, read };
  }
}

/** An answer that is all bytes, such as the text of a file, is handed over instead of copied. */
function getOwnMemory(answer: unknown): ArrayBuffer[] {
  const isAlone = answer instanceof Uint8Array && answer.byteLength === answer.buffer.byteLength;
  return isAlone ? [answer.buffer as ArrayBuffer] : [];
}

function describe(error: unknown): Problem {
  if (!(error instanceof Error)) return { name: 'Error', message: String(error) };
  return { name: error.name, message: error.message, code: (error as NodeJS.ErrnoException).code };
}
