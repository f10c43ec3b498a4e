import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

import { drawInView, json, page } from '../../../../../tests/sites/site.ts';
import { startRefreshes } from '../../../../../tests/support/agencyRefresh.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import { createTestClock } from '../../common/testClock.ts';
import type { AgencySite } from './site.ts';

const { site: standIn, openWindow } = await startRefreshes('dreamstime');
const { openPage } = await import('./openPage.ts');
const { inPage } = await import('./pageScript.ts');
const { readWholeList } = await import('./wholeList.ts');

for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});

const site: AgencySite = { id: 'dreamstime', name: 'Dreamstime', origin: standIn.getOrigin('main') };
/** Every third sale is like the one before it. */
const sales = Array.from({ length: 30 }, (_, index) => `sale ${index % 3 === 2 ? index - 1 : index}`);
const rows = sales.map(sale => `<p class="sale">${sale}</p>`);
const window = await openWindow();

Object.assign(standIn.hosts.main!, {
  // A picture that loads when it is in view takes its place only then, and a time goes on. What it tells of its visitor, the site refuses.
  '/whole': () => page('Sales', `${rows.join('')}<script>onscroll = () => {
    document.querySelector('.sale').style.paddingTop = '300px';
    document.querySelector('.sale').insertAdjacentHTML('beforeend', '<i hidden>now</i>');
    fetch('/seen?' + crypto.randomUUID());
  };</script>`),
  '/seen': () => ({ status: 429 }),
  'POST /seen': () => ({ status: 429 }),
  '/slow': () => page('Sales', `${rows.slice(0, 18).join('')}<script>
    fetch('/more/18').then(answer => answer.json()).then(more => document.body.insertAdjacentHTML('beforeend', more));
  </script>`),
  // The head of the page grows.
  '/in-view': () => page('Sales', `${drawInView(rows, 8)}<p style="height: 2000px"></p><script>
    addEventListener('scroll', () => {
      document.body.style.paddingTop = '300px';
      fetch('/seen', { method: 'POST', body: crypto.randomUUID() });
    }, true);
  </script>`),
  // It draws what it has got some time after the answer.
  '/growing': () => page('Sales', `<style>.sale { height: 100px; }</style>${rows.slice(0, 12).join('')}<b id="end">…</b><script>
    new IntersectionObserver(async ([{ isIntersecting }]) => {
      const known = document.querySelectorAll('.sale').length;
      if (!isIntersecting || known >= ${rows.length}) return;
      const more = await (await fetch('/more/' + known + '?' + crypto.randomUUID())).json();
      setTimeout(() => end.insertAdjacentHTML('beforebegin', more), 400);
    }).observe(end);
  </script>`),
  '/more/:known': ({ params }: { params: { known: string } }) => json(rows.slice(Number(params.known), Number(params.known) + 12).join('')),
});

const find = () => inPage(window, page => page.texts('.sale'));

/** Gives the sales, and how often the page was looked at. */
async function read(address: string, clock = systemClock, laterClock = clock) {
  let looks = 0;
  const found = await readWholeList(window, '.sale', isOpen => {
    looks += 1;
    return openPage(window, site, { step: 'sales', address, isOpen, clock: isOpen ? laterClock : clock, find });
  });
  return { found, looks };
}

test('a list is loaded anew until it is known that its site only refuses to be told of its visitors', async () => {
  for (const loads of [3, 1]) {
    standIn.requests.length = 0;
    assert.deepEqual((await read('/in-view')).found, sales);
    assert.equal(standIn.requests.filter(({ path }) => path === '/in-view').length, loads);
  }
});

test('a list that was read shows its first sales to the next who looks at it', async () => {
  await read('/in-view');
  const [first] = await openPage(window, site, { step: 'sales', address: '/in-view', isOpen: true, find });
  assert.equal(first, sales[0]);
});

for (const address of ['/whole', '/growing']) {
  test(`each sale is read once: ${address}`, async () => {
    // Then the page is loaded anew.
    standIn.trouble = { kind: 'status', status: 503, path: '/more/:known', times: 2 };
    assert.deepEqual((await read(address)).found, sales);
  });
}

test('what a page has waited for too long is looked for once more', async () => {
  const answer = standIn.hosts.main!['/more/:known']!;
  const secondLook = Promise.withResolvers<void>();
  standIn.hosts.main!['/more/:known'] = request => secondLook.promise.then(() => answer(request));
  const laterClock: Clock = {
    ...systemClock,
    sleep: ms => {
      secondLook.resolve();
      return systemClock.sleep(ms);
    },
  };
  assert.deepEqual(await read('/slow', createTestClock(), laterClock), { found: sales, looks: 2 });
  standIn.trouble = { kind: 'hang', path: '/more/:known' };
  assert.deepEqual(await read('/slow', createTestClock()), { found: sales.slice(0, 18), looks: 2 });
});
