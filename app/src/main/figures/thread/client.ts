import { Worker } from 'node:worker_threads';

import { error as logError } from '../../../platform/logger.ts';
import { readingThreadFile } from '../../common/paths.ts';
import { createMarks, endWork } from '../../common/undisturbed.ts';
import type { ForgetOrder, Problem, Question, Reply, ThreadData } from './messages.ts';
import type { Reading } from './models.ts';

interface Options {
  /** The thread's script. */
  script?: string | URL;
}

interface Call {
  question: Question;
  resolve(answer: unknown): void;
  reject(error: Error): void;
}

/** How long the process waits for a statement of the thread when it ends. A new start waits for it for two seconds only. */
const LONGEST_END_MS = 1000;

/**
 * Has the database read by a thread, so that a long read never keeps this process from its other work. The thread starts
 * with the first question, and again with the next one should it ever end by itself.
 */
export function createReadingThread(database: string, { script = readingThreadFile }: Options = {}) {
  const calls = new Map<number, Call>();
  let thread: Worker | null = null;
  let lastId = 0;

  const reading = new Proxy({}, {
    get: (_, model: string) => new Proxy({}, {
      get: (_, method: string) => (...args: unknown[]) => ask({ id: lastId += 1, model, method, args }),
    }),
  }) as Reading;

  async function ask(question: Question): Promise<unknown> {
    thread ??= start();
    thread.postMessage(question);
    // An idle thread does not keep the process alive, a call does.
    thread.ref();
    return new Promise((resolve, reject) => calls.set(question.id, { question, resolve, reject }));
  }

  function start(): Worker {
    const marks = createMarks();
    const leave = (): void => endWork(marks, LONGEST_END_MS);
    const started = new Worker(script, { workerData: { database, marks } satisfies ThreadData });
    started.on('message', (reply: Reply) => {
      const call = calls.get(reply.id)!;
      calls.delete(reply.id);
      if (calls.size === 0) started.unref();
      if ('answer' in reply) call.resolve(reply.answer);
      else call.reject(createError(reply.problem));
    });
    started.on('error', error => logError('[reading] The thread failed:', error));
    started.on('exit', () => {
      process.off('exit', leave);
      thread = null;
      for (const { question: { model, method }, reject } of calls.values()) {
        reject(new Error(`The reading thread ended before it answered ${model}.${method}.`));
      }
      calls.clear();
    });
    process.on('exit', leave);
    return started;
  }

  function createError({ name, message, code }: Problem): Error {
    return Object.assign(new Error(message), { name }, code === undefined ? {} : { code });
  }

  return {
    reading,
    /** After a change of stored rows: whatever is asked from now on is answered with the new ones. */
    forgetAnswers(): void {
      thread?.postMessage('forget' satisfies ForgetOrder);
    },
    async end(): Promise<void> {
      await thread?.terminate();
    },
  };
}
