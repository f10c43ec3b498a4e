import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, afterEach, beforeEach, mock, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';

import { json, page, redirect } from '../../../../../tests/sites/site.ts';
import { createClock, startRefreshes } from '../../../../../tests/support/agencyRefresh.ts';
import { createTestClock } from '../../common/testClock.ts';
import type { PageTools } from './pageTools.ts';
import type { AgencySite } from './site.ts';

const { site: standIn, openWindow } = await startRefreshes('dreamstime');
const { followNavigation, openPage } = await import('./openPage.ts');
const { inPage } = await import('./pageScript.ts');
const { requestDocument, requestJson } = await import('./requestKit.ts');
const { createConnectionError } = await import('./siteError.ts');

for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});

const site: AgencySite = {
  id: 'dreamstime', name: 'Dreamstime', origin: standIn.getOrigin('main'), botCheck: /press\s*&\s*hold/i,
};
const window = await openWindow();
const clock = createTestClock();

beforeEach(() => { clock.pauses.length = 0; });
afterEach(() => { standIn.trouble = null; });

/** As where a firewall swallows what is sent to it. */
const silentServer = createServer(() => {}).listen(0, '127.0.0.1');
await once(silentServer, 'listening');
after(() => {
  silentServer.close();
  silentServer.closeAllConnections();
});

const list = `
  <table id="files">
    <tr id="7"><td> Grey
      heron</td><td>1,234 views</td><td hidden>12</td></tr>
    <tr id="8" style="display: contents"><td>Kestrel</td><td>5</td></tr>
  </table>
  <a href="next">Next</a>`;
const lateList = `<script>setTimeout(() => { document.body.innerHTML = '<b id="files">here</b>'; }, 400);</script>`;
Object.assign(standIn.hosts.main!, {
  '/files/:page': ({ params }: { params: { page: string } }) => page(`Page ${params.page}`, list),
  '/late': () => page('Late', lateList),
  '/blocked': () => page('Wait', '<p>Press & hold to go on</p>'),
  '/members': () => redirect('/login.php'),
  '/elsewhere': () => redirect(standIn.getOrigin('main').replace('dreamstime', 'pond5')),
  '/abroad': () => redirect(`${standIn.getOrigin('nl')}/none`),
  '/form': () => page('Search', '<form action="/files/2"></form>'),
  // The script that asks for it comes late.
  '/balance': () => page('Balance', `<b id="files">yesterday's</b><script>
    onload = () => document.body.append(Object.assign(document.createElement('script'), { src: '/balance.js' }));
  </script>`),
  '/balance.js': async () => sleep(150, {
    headers: { 'content-type': 'text/javascript' },
    body: `fetch('/amount').then(({ ok }) => { if (ok) files.textContent = "today's"; });`,
  }),
  '/news': () => page('News', `<b id="files">7 files</b><script>
    fetch('/amount?since=' + Date.now() + '&token=' + Math.random().toString(36));
  </script>`),
  // Its next request for news stays open, and has words of its own.
  '/polls': () => page('Polls', `<b id="files">7 files</b><script>
    const ask = count => fetch('/bus/' + Math.random().toString(36) + 7 + '?poll=' + count).then(() => ask(count + 1));
    ask(0);
  </script>`),
  '/bus/:id': () => json(null),
  '/tracked/:page': ({ params }: { params: { page: string } }) => page('Tracked', `<b id="files">7 files</b><script>
    fetch('http://visits.localhost:${(silentServer.address() as AddressInfo).port}/hit?time=' + Date.now() + '&${params.page}=seen', { mode: 'no-cors' });
  </script>`),
  // It tells of its visitors.
  '/watched': ({ query }: { query: URLSearchParams }) => page('Watched', `<b id="files">yesterday's</b><script>
    fetch('/visit', { method: 'POST', body: JSON.stringify({ page: location.href, time: Date.now() }) });
    fetch('/seen?visitor=' + crypto.randomUUID(), { method: 'POST' });
    fetch('/items/${query.get('item')}').then(({ ok }) => { if (ok) files.textContent = "today's"; });
  </script>`),
  // It asks with a token of its own each time.
  '/guarded': ({ query }: { query: URLSearchParams }) => page('Guarded', `<b id="files">yesterday's</b><script>
    fetch('/guarded', { method: 'POST', body: '${query.get('item')} ' + crypto.randomUUID() })
      .then(({ ok }) => { if (ok) files.textContent = "today's"; });
  </script>`),
  'POST /guarded': () => json(list),
  // It asks one address for everything.
  '/graph': () => page('Graph', `<b id="files">yesterday's</b><script>
    const ask = name => fetch('/amount', { method: 'POST', body: JSON.stringify({ name, version: 1 }) });
    ask('news');
    ask('balance').then(({ ok }) => { if (ok) files.textContent = "today's"; });
  </script>`),
  'POST /amount': () => json(null),
  'POST /visit': () => json(null),
  '/amount': () => json(null),
  '/items/:id': ({ params, headers }: { params: object; headers: object }) => json({ ...params, asked: headers }),
});

standIn.hosts.nl = { '/none': () => ({ ...page('Nothing found', '<b id="files">0</b>'), status: 404 }) };

const open = (address: string, options = {}) => {
  return openPage(window, site, { step: 'online list', address, proof: '#files', ...('find' in options ? {} : { isWhole: () => true }), ...options });
};

test('a page is open when it shows its proof, however late', async () => {
  await open('/late');
  assert.equal(await inPage(window, page => page.text('#files')), 'here');
  assert.equal(await open('/files/1', { find: async () => 'what was wanted' }), 'what was wanted');
});

for (const [address, message] of [
  ['/members', 'Dreamstime online list: the site has ended the session. Please log in again.'],
  ['/elsewhere', 'Dreamstime online list: the site has ended the session. Please log in again.'],
  ['/blocked', 'Dreamstime online list: bot check shown'],
  ['/not-there', 'Dreamstime online list: the site answered with status 404.'],
  ['/form', 'Dreamstime online list: expected page structure not found'],
] as const) {
  test(`${address} is no list: ${message}`, async () => {
    await assert.rejects(open(address, { clock }), { message });
    await window.load(`${site.origin}/form`);
    const request = { step: 'online list', path: address, proof: '#files', clock };
    // The page that asks may not know what another site answers.
    if (address !== '/elsewhere') await assert.rejects(requestDocument(window, site, request, () => null), { message });
  });
}

test('a moment of weakness passes, at a visitor\'s pace, and a lost connection names its reason', async () => {
  standIn.trouble = { kind: 'status', status: 503, times: 2 };
  await open('/files/1', { clock });
  assert.deepEqual(clock.pauses, [3000, 6000]);
  standIn.trouble = { kind: 'drop', path: '/files/:page' };
  await assert.rejects(open('/files/1', { clock }), { message: 'Dreamstime could not be reached: ERR_EMPTY_RESPONSE' });
  await window.load(`${site.origin}/form`);
  await assert.rejects(
    requestDocument(window, site, { step: 'online list', path: '/files/1', proof: 'table', clock }, () => null),
    { message: 'Dreamstime could not be reached: ERR_CONNECTION_CLOSED' },
  );
  assert.deepEqual(clock.pauses, [3000, 6000, 3000, 6000, 3000, 6000]);
});

test('a page that is not as expected is loaded anew only where the reader wants it', async () => {
  let loads = 0;
  const find = async () => ((loads += 1) > 2 ? 'items' : Promise.reject(new Error('another page')));
  const patient = { find, isWhole: () => true, repeatsAlways: true, attempts: 3, retryDelayMs: 1000, clock };
  assert.equal(await open('/files/1', patient), 'items');
  assert.deepEqual(clock.pauses, [1000, 2000]);
  loads = 0;
  await assert.rejects(open('/files/1', { ...patient, repeatsAlways: false }), { message: 'another page' });
  loads = -5;
  await assert.rejects(open('/files/1', patient), {
    message: 'Could not load Dreamstime online list after 3 attempts. Last error: another page',
  });
  const unreached = createConnectionError('Dreamstime', 'ERR_CONNECTION_REFUSED');
  await assert.rejects(open('/files/1', { ...patient, find: () => Promise.reject(unreached) }), unreached, 'it has not changed');
});

test('a page that was just loaded stays, but not an old one, or one that is not as expected', async () => {
  const readLoads = () => standIn.requests.splice(0).map(({ path }) => path);
  await open('/files/1');
  readLoads();
  const openAgain = (address: string) => open(address, { isOpen: 'maybe', clock });
  await openAgain('/files/1');
  assert.deepEqual(readLoads(), []);
  await inPage(window, () => document.querySelector('#files')!.remove());
  await openAgain('/files/1');
  assert.deepEqual(readLoads(), ['/files/1']);
  await inPage(window, () => { Object.defineProperty(performance, 'timeOrigin', { value: Date.now() - 3_600_000 }); });
  await openAgain('/files/1');
  await openAgain('/files/2');
  assert.deepEqual(readLoads(), ['/files/1', '/files/2']);
});

test('a page is loaded once more when the site has refused a part of it, but not each page of a site that always does so', async () => {
  // The page needs its time.
  const pageClock = createClock(standIn.contributor, () => window);
  const readBalance = () => open('/balance', { find: () => inPage(window, page => page.text('#files')), clock: pageClock });
  const refuse = (times?: number) => { standIn.trouble = { kind: 'status', status: 503, path: '/amount', times }; };
  const countLoads = () => standIn.requests.splice(0).filter(({ path }) => path === '/balance').length;
  countLoads();
  for (const _ of [1, 2]) {
    refuse(1);
    assert.deepEqual([await readBalance(), countLoads()], ["today's", 2]);
  }
  refuse();
  assert.deepEqual([await readBalance(), await readBalance(), countLoads()], ["yesterday's", "yesterday's", 3]);
});

test('a page that shows nothing, as the site has refused what it had asked for, is no empty one', async () => {
  const freshWindow = await openWindow();
  const find = () => inPage(freshWindow, page => page.text('#files'));
  const read = (address: string, isBlank: boolean) => {
    return openPage(freshWindow, site, { step: 'online list', address, find, isBlank: () => isBlank, clock });
  };
  for (const [trouble, error] of [
    [{ kind: 'status', status: 503 }, { status: 503 }],
    [{ kind: 'status', status: 401 }, { kind: 'auth' }],
    [{ kind: 'hang' }, { code: 'ERR_TIMED_OUT' }],
  ] as const) {
    standIn.trouble = { ...trouble, path: '/amount' };
    await assert.rejects(read('/news', true), error);
  }
  standIn.trouble = { kind: 'status', status: 503, path: '/amount' };
  const start = clock.now();
  await assert.rejects(openPage(freshWindow, site, { step: 'balance', address: '/news', proof: '#balance', attempts: 1, clock }), { status: 503 });
  assert.ok(clock.now() - start < 15_000);
  standIn.trouble = { kind: 'hang', path: '/amount' };
  // What another page does without was not its content.
  await read('/news', false);
  assert.equal(await read('/news', true), '7 files');
  standIn.trouble = request => (request.path.startsWith('/bus/') && request.query.get('poll') !== '0' ? { kind: 'hang' } : null);
  assert.equal(await read('/polls', true), '7 files');
  await read('/tracked/sales', false);
  assert.equal(await read('/tracked/payments', true), '7 files');
});

test('where a site refuses what its pages tell of their visitors, only their content counts', async () => {
  const freshWindow = await openWindow();
  const pageClock = createClock(standIn.contributor, () => freshWindow);
  const read = (item: string, isBlank = false) => openPage(freshWindow, site, {
    step: 'online list', address: `/watched?item=${item}`, find: () => inPage(freshWindow, page => page.text('#files')), isBlank: () => isBlank,
    clock: pageClock,
  });
  const asked = new Set<string>();
  standIn.trouble = ({ path }) => {
    const isFirst = !asked.has(path);
    asked.add(path);
    // It takes one report of a visit, and then no more.
    return (path.startsWith('/items/') ? isFirst : path === '/visit' && !isFirst) || ['/seen', '/items/sales'].includes(path)
      ? { kind: 'status', status: 429 } : null;
  };
  for (const item of ['balance', 'files', 'months']) assert.equal(await read(item), "today's");
  const countLoads = () => standIn.requests.splice(0).filter(({ path }) => path === '/watched').length;
  countLoads();
  assert.deepEqual([await read('files', true), countLoads()], ["today's", 1]);
  await assert.rejects(read('sales', true), { status: 429 });
});

test('a page that asks with a token, as the site no longer answers, is no empty one', async () => {
  const freshWindow = await openWindow();
  const read = (item: string, isBlank = false) => openPage(freshWindow, site, {
    step: 'online list', address: `/guarded?item=${item}`, find: () => inPage(freshWindow, page => page.text('#files')), isBlank: () => isBlank,
    clock: createClock(standIn.contributor, () => freshWindow),
  });
  assert.equal(await read('balance'), "today's");
  standIn.trouble = ({ method }) => (method === 'POST' ? { kind: 'status', status: 503 } : null);
  assert.equal(await read('files'), "yesterday's");
  await assert.rejects(read('sales', true), { status: 503 });
});

test('a request that the site leaves open holds up two pages, and no further one', async () => {
  const readMs = async () => {
    const start = clock.now();
    await open('/news', { find: () => inPage(window, page => page.text('#files')), clock });
    return clock.now() - start;
  };
  standIn.trouble = { kind: 'hang', path: '/amount' };
  const [first, second, third] = [await readMs(), await readMs(), await readMs()];
  assert.ok(first > 15_000 && second > 15_000 && third < 5000, `${first}, ${second}, ${third}`);

  const pageClock = createClock(standIn.contributor, () => window);
  standIn.trouble = ({ form }) => (String(form).includes('news') ? { kind: 'hang' } : { kind: 'late', ms: 150 });
  for (const _ of [1, 2, 3]) {
    assert.equal(await open('/graph', { find: () => inPage(window, page => page.text('#files')), clock: pageClock }), "today's");
  }
});

test('a site that does not answer is asked only once more', async () => {
  standIn.trouble = { kind: 'hang', path: '/files/:page' };
  const impatient = { ...window, load: (url: string) => window.load(url, { timeoutMs: 300 }) };
  const timeout = { message: 'Dreamstime did not answer.', code: 'ERR_TIMED_OUT' };
  await assert.rejects(openPage(impatient, site, { step: 'online list', address: '/files/1', clock }), timeout);
  assert.deepEqual(clock.pauses, [3000]);

  standIn.trouble = null;
  await open('/form', { proof: 'form' });
  const submit = () => inPage(window, () => document.forms[0]!.submit());
  await followNavigation(window, site, submit);
  assert.equal(await inPage(window, () => document.title), 'Page 2');
  await open('/form', { proof: 'form' });
  standIn.trouble = { kind: 'hang' };
  await assert.rejects(followNavigation(window, site, submit, 300), timeout);
  standIn.trouble = { kind: 'drop' };
  await assert.rejects(followNavigation(window, site, submit), /could not be reached/);
});

/** Runs in the page. */
function readRows(page: PageTools, content: Document, pattern: RegExp, write: (text: string) => string) {
  return {
    rows: Array.from(content.querySelectorAll('tr'), row => ({
      cells: page.texts('td', row).map(write), views: page.count('td:nth-child(2)', row), isHit: pattern.test(row.id),
    })),
    next: content.querySelector('a')!.href,
  };
}

test('values are picked out of a document that the page requests, and out of data', async () => {
  await open('/form', { proof: 'form' });
  const request = { step: 'online list', path: '/files/3', proof: '#files' };
  assert.deepEqual(await requestDocument(window, site, request, readRows, /^8$/, text => text.toUpperCase()), {
    rows: [
      { cells: ['GREY HERON', '1,234 VIEWS', '12'], views: 1234, isHit: false },
      { cells: ['KESTREL', '5'], views: 5, isHit: true },
    ],
    next: `${site.origin}/files/next`,
  });
  const { status, body } = await requestJson<{ id: string; asked: Record<string, string> }>(window, '/items/9');
  assert.ok(body && 'id' in body);
  assert.deepEqual([status, body.id, body.asked.accept], [200, '9', 'application/json']);
});

test('a function in the page has its tools', async () => {
  await open('/files/1');
  const countShown = (page: PageTools, selectors: string[]) => selectors.map(each => page.findAllShown(each).length);
  assert.deepEqual(await inPage(window, countShown, ['tr', 'td', '[hidden]']), [2, 4, 0]);
  const readTexts = (page: PageTools, selectors: string[]) => selectors.map(each => page.text(each));
  assert.deepEqual(await inPage(window, readTexts, ['[hidden], tr + tr td', '[hidden]', 'i']), ['Kestrel', '12', null]);
  assert.equal(await inPage(window, page => page.shownText('tr')), 'Grey heron 1,234 views');
});

test('a public site can lead its visitors to another subdomain, and have found nothing there', async () => {
  const search = { step: 'search', address: '/abroad', isWhole: () => true, timeoutMs: 500 };
  assert.equal(await openPage(window, { ...site, isPublic: true }, { ...search, proof: '#files' }), true);
  await assert.rejects(openPage(window, { ...site, isPublic: true }, { ...search, proof: '#more', repeatsAlways: true }), { status: 404 });
});
