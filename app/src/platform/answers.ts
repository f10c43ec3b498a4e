import type { Socket } from 'node:net';

const ANSWER_TIMEOUT_MS = 5000;

interface PendingAnswer<Answer> {
  timer: NodeJS.Timeout;
  resolve(answer: Answer): void;
  reject(error: Error): void;
}

/** What the other end of a socket still has to answer, by the numbers of the questions. */
export function createAnswers<Answer>(socket: Socket) {
  const pending = new Map<number, PendingAnswer<Answer>>();

  socket.on('close', () => {
    for (const number of [...pending.keys()]) settle(number, new Error('connection closed'));
  });

  /** `send` returns the number of the question that it has sent. Without an answer the wait fails with the question's name. */
  function ask(name: string, send: () => number): Promise<Answer> {
    return new Promise((resolve, reject) => {
      const fail = (error: Error): void => reject(new Error(`${name}: ${error.message}`));
      if (socket.destroyed) return fail(new Error('connection closed'));
      const number = send();
      const timer = setTimeout(() => settle(number, new Error('no answer')), ANSWER_TIMEOUT_MS);
      pending.set(number, { timer, resolve, reject: fail });
    });
  }

  function settle(number: number, answer: Answer | Error): void {
    const waiting = pending.get(number);
    if (!waiting) return;
    pending.delete(number);
    clearTimeout(waiting.timer);
    if (answer instanceof Error) waiting.reject(answer);
    else waiting.resolve(answer);
  }

  return { ask, settle };
}
