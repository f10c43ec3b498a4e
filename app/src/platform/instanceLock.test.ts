import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { test } from 'node:test';

const LAUNCH = `
  import { takeInstanceLock, watchLaunches } from ${JSON.stringify(new URL('instanceLock.ts', import.meta.url).href)};
  const isFirst = takeInstanceLock(process.argv[1]);
  let isEnding = false;
  if (isFirst) watchLaunches(process.argv[1], () => !isEnding && !console.log('called'));
  process.on('SIGTERM', () => {
    isEnding = true;
    setTimeout(() => process.exit(), 4000);
  });
  console.log(isFirst ? 'first' : 'second');
  if (isFirst) setInterval(() => {}, 1000);
`;

test('of several launches one holds the data folder, hears of later ones, and frees it when it ends, even when it is killed', { timeout: 30_000 }, async t => {
  const folder = mkdtempSync(join(tmpdir(), 'brindlemark-lock-'));
  const launches: ChildProcess[] = [];
  t.after(() => {
    for (const launch of launches) launch.kill('SIGKILL');
    rmSync(folder, { recursive: true });
  });
  const start = async () => {
    const launch = spawn(process.execPath, ['--input-type=module', '-e', LAUNCH, folder], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    launches.push(launch);
    const lines = createInterface(launch.stdout);
    const [answer] = await once(lines, 'line') as [string];
    return { launch, lines, answer };
  };

  const racers = await Promise.all([start(), start(), start()]);
  assert.deepEqual(racers.map(racer => racer.answer).sort(), ['first', 'second', 'second']);

  const holder = racers.find(racer => racer.answer === 'first')!;
  const called = once(holder.lines, 'line');
  assert.equal((await start()).answer, 'second');
  assert.deepEqual(await called, ['called']);

  holder.launch.kill('SIGKILL');
  await once(holder.launch, 'exit');
  const next = await start();
  assert.equal(next.answer, 'first');
  next.launch.kill('SIGTERM');
  assert.equal((await start()).answer, 'first', 'a launch waits for the end of the one before');
});
