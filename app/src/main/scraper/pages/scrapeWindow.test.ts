import assert from 'node:assert/strict';
import { test } from 'node:test';

import { limitScripts, type ScrapeWindow } from './scrapeWindow.ts';

test('a page that hangs fails its script, others answer as before', async () => {
  const runScript = (expression: string) => (expression === 'hang' ? new Promise(() => {}) : Promise.resolve(expression));
  const limited = limitScripts({ runScript } as Partial<ScrapeWindow> as ScrapeWindow, 'Pond5', 20);
  await assert.rejects(limited.runScript('hang'), { message: 'Pond5: the page did not answer within 0.02 seconds' });
  assert.equal(await limited.runScript('1'), '1');
});
