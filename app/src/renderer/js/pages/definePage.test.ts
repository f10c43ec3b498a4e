import assert from 'node:assert/strict';
import { fileURLToPath } from 'node:url';
import { test } from 'node:test';
import { build } from 'esbuild';
import { openShell } from '../../../../../tests/support/page.ts';

const { outputFiles } = await build({
  entryPoints: [fileURLToPath(new URL('definePage.ts', import.meta.url))],
  bundle: true, write: false, format: 'iife', globalName: 'pageModule',
});

/** The shell with a page whose reads the test answers; `seen` lists what the page did. */
async function openTestPage() {
  const { page } = await openShell();
  await page.evaluate(`${outputFiles[0]!.text}; window.definePage = pageModule.definePage`);
  await page.evaluate(() => {
    const test = window as any;
    Object.assign(test, { seen: [], reads: [], media: 'all' });
    test.testPage = test.definePage({
      name: 'goals',
      bind: () => test.seen.push('bind'),
      readQuery: () => ({ media: test.media }),
      load: ({ media }: any) => new Promise((resolve, reject) => {
        test.seen.push(`read ${media}`);
        test.reads.push({ resolve, reject });
      }),
      draw: (data: string) => test.seen.push(`draw ${data}`),
      showFailure: (error: Error) => test.seen.push(error.message),
    });
  });
  return {
    show: () => page.evaluate(() => {
      window.appRouter.showPage('dashboard');
      window.appRouter.showPage('goals');
    }),
    answer: (data: string, media?: string) => page.evaluate(([answer, chosen]) => {
      const test = window as any;
      test.media = chosen ?? test.media;
      test.reads.shift().resolve(answer);
    }, [data, media]),
    fail: () => page.evaluate(() => (window as any).reads.shift().reject(new Error('no answer'))),
    refresh: () => page.evaluate(() => { void (window as any).testPage.refresh(); }),
    invalidate: () => page.evaluate(() => void window.dispatchEvent(new CustomEvent('app:data-invalidated'))),
    changeLanguage: () => page.evaluate(() => { document.documentElement.lang = 'de'; }),
    takeSeen: () => page.evaluate(() => (window as any).seen.splice(0)),
  };
}

test('a page reads data that is due and else draws what it holds', async () => {
  const page = await openTestPage();
  await page.show();
  await page.show();
  await page.answer('first');
  assert.deepEqual(await page.takeSeen(), ['bind', 'read all', 'draw first']);
  await page.show();
  await page.changeLanguage();
  assert.deepEqual(await page.takeSeen(), ['draw first', 'draw first']);
  await page.invalidate();
  await page.show();
  await page.fail();
  await page.show();
  assert.deepEqual(await page.takeSeen(), ['read all', 'no answer', 'read all']);
});

test('an answer that a newer choice or an agency update has overtaken is read anew', async () => {
  const page = await openTestPage();
  await page.show();
  await page.answer('all media', 'video');
  await page.answer('videos');
  assert.deepEqual(await page.takeSeen(), ['bind', 'read all', 'read video', 'draw videos']);

  await page.invalidate();
  await page.show();
  await page.invalidate();
  await page.show();
  await page.answer('old');
  await page.answer('new');
  await page.show();
  assert.deepEqual(await page.takeSeen(), ['read video', 'draw old', 'read video', 'draw new', 'draw new']);
});

test('reads asked for during a read become one more after it, whatever came of the first', async () => {
  const page = await openTestPage();
  await page.show();
  await page.refresh();
  await page.refresh();
  await page.fail();
  await page.refresh();
  await page.answer('old');
  await page.answer('new');
  assert.deepEqual(await page.takeSeen(), ['bind', 'read all', 'read all', 'draw old', 'read all', 'draw new']);
});
