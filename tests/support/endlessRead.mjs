// A process that wants to end while its reading thread is busy with a statement that never ends.
import { setTimeout as sleep } from 'node:timers/promises';
import { isMainThread, parentPort, workerData } from 'node:worker_threads';

if (isMainThread) {
  const { createReadingThread } = await import('../../app/src/main/figures/thread/client.ts');
  const { reading } = createReadingThread(process.argv[2], { script: new URL(import.meta.url) });
  await reading.numbers.count(1);
  reading.numbers.count(Infinity);
  await sleep(100);
  process.exit(0);
} else {
  const { answerQuestions } = await import('../../app/src/main/figures/thread/answering.ts');
  answerQuestions(parentPort, workerData, db => {
    const count = db.prepare(`
      WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ?) SELECT COUNT(*) FROM numbers`);
    return { numbers: { count: last => count.get(last) } };
  });
}
