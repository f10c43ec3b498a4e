/*
 * Runs pages and parts in a real shell and checks when they read, draw or report a failure. The
 * page's callbacks write into `seen`, and each read hangs until the test answers or fails it, so a
 * test decides what happens during a read. Taking `seen` also empties it, so each check covers
 * only what came since the last one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { importIntoPage, openShell } from '../../../../../tests/support/page.ts';

/** The shell with a page whose reads the test answers; `seen` lists what the page did. */
async function openTestPage(define: 'definePage' | 'definePart' = 'definePage') {
  // Two minutes before midnight, so that running the clock for three minutes begins a new day.
  const { page } = await openShell({ openedAt: new Date(2026, 2, 4, 23, 58) });
  await importIntoPage(page, import.meta.url, 'definePage.ts');
  await page.evaluate(define => {
    const test = window as any;
    Object.assign(test, { seen: [], reads: [], media: 'all' });
    // The page has reads of its own.
    document.body.append(Object.assign(document.createElement('div'), { id: 'test-area' }));
    test.testPage = test[define]({
      name: 'goals',
      area: 'test-area',
      dataKey: 'test',
      bind: () => test.seen.push('bind'),
      // A null choice makes the whole query null, which stands for controls that are not filled in
      // yet.
      readQuery: () => test.media && { media: test.media },
      load: ({ media }: any) => new Promise((resolve, reject) => {
        test.seen.push(`read ${media}`);
        test.reads.push({ resolve, reject });
      }),
      draw: (data: string) => test.seen.push(`draw ${data}`),
      showFailure: (error: Error) => test.seen.push(error.message),
    });
  }, define);
  return {
    page,
    // Goes by way of the dashboard, so that a page already in sight is left and shown again.
    show: (name = 'goals') => page.evaluate(name => {
      window.appRouter.showPage('dashboard');
      window.appRouter.showPage(name);
    }, name),
    // Reads are settled oldest first. With none waiting, shift gives undefined and the test fails
    // here.
    answer: (data: string) => page.evaluate(answer => (window as any).reads.shift().resolve(answer), data),
    fail: () => page.evaluate(() => (window as any).reads.shift().reject(new Error('no answer'))),
    choose: (media: string | null) => page.evaluate(media => { (window as any).media = media; }, media),
    refresh: () => page.evaluate(() => { void (window as any).testPage.refresh(); }),
    invalidate: () => page.evaluate(() => void window.dispatchEvent(new CustomEvent('app:data-invalidated'))),
    // Changes only the attribute that the page observes; each call makes it differ again.
    changeLanguage: () => page.evaluate(() => { document.documentElement.lang += '-x'; }),
    takeSeen: () => page.evaluate(() => (window as any).seen.splice(0)),
    isBusy: () => page.locator('#test-area[aria-busy="true"]').count().then(count => count > 0),
  };
}

test('a page that is shown again stays as it was drawn, and reads what is due', async () => {
  const page = await openTestPage();
  await page.show();
  await page.show();
  assert.equal(await page.isBusy(), true);
  await page.answer('first');
  assert.deepEqual(await page.takeSeen(), ['bind', 'read all', 'draw first']);
  assert.equal(await page.isBusy(), false);
  // Nothing has failed, changed or become due, so showing the page neither reads nor draws.
  await page.show();
  assert.deepEqual(await page.takeSeen(), []);
  // Out of sight, a list falls back to all agencies when its own has been signed out.
  await page.choose('video');
  await page.show();
  await page.answer('videos');
  assert.deepEqual(await page.takeSeen(), ['read video', 'draw videos']);
  // The failed read is tried again at the next showing, although the choice is the same.
  await page.refresh();
  await page.fail();
  await page.show();
  assert.deepEqual(await page.takeSeen(), ['read video', 'no answer', 'read video']);
});

test('only the shown page follows the language, and reads when a new day begins', async () => {
  const page = await openTestPage();
  await page.show();
  await page.answer('today');
  await page.changeLanguage();
  // The second drawing uses the data already there: a new language needs no read.
  assert.deepEqual(await page.takeSeen(), ['bind', 'read all', 'draw today', 'draw today']);
  await page.page.clock.runFor('03:00');
  await page.answer('tomorrow');
  assert.deepEqual(await page.takeSeen(), ['read all', 'draw tomorrow']);

  await page.show('sales');
  await page.changeLanguage();
  await page.page.clock.runFor('24:00:00');
  assert.deepEqual(await page.takeSeen(), []);
  // The language changed out of sight, so the old data is drawn first in the new one, and only
  // then is the overdue read started.
  await page.show();
  assert.deepEqual(await page.takeSeen(), ['draw tomorrow', 'read all']);
});

test('a new user who waits on a page sees the first figures come', async () => {
  const page = await openTestPage();
  const completeUpdate = () => page.page.evaluate(() => {
    const detail = { agencyId: 'adobe', phase: 'completed', state: {} };
    window.dispatchEvent(new CustomEvent('app:agency-state-changed', { detail }));
  });
  await page.show();
  await page.answer('nothing');
  // The `.next-step` element marks a user without figures; only while it is in the area does a
  // completed update start a read.
  await page.page.evaluate(() => { document.getElementById('test-area')!.innerHTML = '<span class="next-step"></span>'; });
  await completeUpdate();
  await page.answer('figures');
  assert.deepEqual(await page.takeSeen(), ['bind', 'read all', 'draw nothing', 'read all', 'draw figures']);
  // The test's draw leaves the area alone, so the mark has to be removed by hand before the same
  // event can be shown to do nothing.
  await page.page.evaluate(() => document.getElementById('test-area')!.replaceChildren());
  await completeUpdate();
  assert.deepEqual(await page.takeSeen(), []);
});

test('an answer that a newer choice or an agency update has overtaken is read anew', async () => {
  const page = await openTestPage();
  await page.show();
  await page.choose('video');
  // This answer belongs to the earlier choice and is never drawn; the read for the new one follows
  // by itself.
  await page.answer('all media');
  await page.answer('videos');
  assert.deepEqual(await page.takeSeen(), ['bind', 'read all', 'read video', 'draw videos']);

  await page.invalidate();
  await page.show();
  // Unlike a changed choice, an update during the read still lets the old answer be drawn, and
  // then one more read replaces it.
  await page.invalidate();
  await page.show();
  await page.answer('old');
  await page.answer('new');
  await page.show();
  assert.deepEqual(await page.takeSeen(), ['read video', 'draw old', 'read video', 'draw new']);
});

test('a choice that is still incomplete reads nothing and leaves the last one its answer', async () => {
  const page = await openTestPage();
  await page.show();
  await page.choose(null);
  await page.refresh();
  // The choice is null by now, yet the answer to the last complete one is still drawn, and the
  // area stops being busy.
  await page.answer('all media');
  await page.refresh();
  assert.deepEqual(await page.takeSeen(), ['bind', 'read all', 'draw all media']);
  assert.equal(await page.isBusy(), false);
});

test('reads that a part is asked for during a read become one more after it, whatever came of the first', async () => {
  const part = await openTestPage('definePart');
  // Showing a part reads nothing at first: its first read has to be asked for.
  await part.show();
  await part.refresh();
  await part.refresh();
  await part.refresh();
  // Two requests waited during this read and become a single one. As that follows at once, the
  // failure is not reported.
  await part.fail();
  await part.refresh();
  await part.answer('old');
  await part.answer('new');
  assert.deepEqual(await part.takeSeen(), ['read all', 'read all', 'draw old', 'read all', 'draw new']);
  await part.show();
  assert.deepEqual(await part.takeSeen(), []);
});
