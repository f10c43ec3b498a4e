import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, readdirSync, writeFileSync } from 'node:fs';
import { type IncomingMessage, type ServerResponse, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { removeFolder } from '../../../tests/support/removeFolder.ts';
import { application } from './application.ts';
import { findBrowser } from './browserPath.ts';
import { endAllBrowsers } from './browserProcess.ts';
import type { LoadError } from './errors.ts';
import { handleMessage, handleRequest } from './messages.ts';
import { isOwnPage } from './ownPages.ts';
import { waitUntil } from './patience.ts';
import { getProfileFolder } from './profiles.ts';
import { handleScheme } from './schemes.ts';
import { clearSession } from './sessions.ts';
import type { AppWindow, WindowOptions } from './types.ts';
import { setUserDataFolder } from './userData.ts';
import { createWindow } from './windows.ts';

const BRIDGE = 'window.api = { request: port.request, send: port.send, subscribe: port.subscribe };';
const PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>';

const folder = mkdtempSync(join(tmpdir(), 'brindlemark-windows-'));
const pagesFolder = join(folder, 'pages');
const page = join(pagesFolder, 'index.html');
mkdirSync(pagesFolder);
writeFileSync(page, `<title>The page's own title</title><img src="test-picture://any"><a href="other.html" target="_blank">Other</a>`);
writeFileSync(join(pagesFolder, 'other.html'), 'Other');
for (const file of [join(pagesFolder, 'own.svg'), join(folder, 'private.svg')]) writeFileSync(file, PICTURE);
setUserDataFolder(join(folder, 'data'));

const site = createServer(answer).listen(0, '127.0.0.1');
const siteUrl = await new Promise<string>(resolve => {
  site.once('listening', () => resolve(`http://site.localhost:${(site.address() as AddressInfo).port}`));
});

handleScheme('test-picture', async () => ({
  status: 200, headers: { 'content-type': 'image/svg+xml' }, body: Buffer.from(PICTURE),
}));
await application.start({ pagesFolder, sessions: [] });

// The site's windows share a profile from before some of our preferences, in a browser that would find these mail programs.
const profile = join(getProfileFolder(findBrowser(), 'persist:site'), 'Default');
mkdirSync(profile, { recursive: true });
writeFileSync(join(profile, 'Preferences'), JSON.stringify({
  profile: { name: 'Jo' }, session: { restore_on_startup: 5 }, intl: { selected_languages: 'de-DE,de,en-US,en' },
}));
const programs = join(folder, 'programs');
mkdirSync(programs);
for (const name of ['xdg-open', 'xdg-email']) {
  writeFileSync(join(programs, name), `#!/bin/sh\ntouch '${programs}/started'\n`, { mode: 0o755 });
}
process.env.PATH = `${programs}${delimiter}${process.env.PATH}`;

after(async () => {
  await endAllBrowsers();
  site.closeAllConnections();
  site.close();
  await removeFolder(folder);
});

function answer(request: IncomingMessage, response: ServerResponse): void {
  if (request.url?.startsWith('/silent')) return;
  if (request.url === '/keeper') {
    const script = `onactivate = event => event.waitUntil(clients.claim());
      onfetch = event => event.respondWith(new Response('kept'));`;
    return void response.setHeader('content-type', 'text/javascript').end(script);
  }
  if (request.url === '/refused') return void response.writeHead(500, { 'cache-control': 'no-store' }).end('{}');
  if (request.url === '/broken') {
    response.writeHead(200, { 'content-type': 'text/html', 'content-length': 999 }).write('<title>Site</title>Half a page');
    return void setTimeout(() => response.destroy(), 50);
  }
  if (request.url === '/waiting') {
    return void response.setHeader('content-type', 'text/html').end('<img src="/silent">A page whose picture never comes');
  }
  if (request.url?.startsWith('/news')) {
    return void response.setHeader('content-type', 'text/html').end('<script>new EventSource("/events")</script>News');
  }
  if (request.url === '/events') return void response.setHeader('content-type', 'text/event-stream').write(':\n\n');
  if (request.url === '/leads-on') {
    return void response.setHeader('content-type', 'text/html').end('<script>onload = () => location.replace("/")</script>');
  }
  if (request.url === '/moved') return void response.writeHead(302, { location: '/', 'set-cookie': 'moved=1' }).end();
  // Sites box in their advertisements.
  if (request.url === '/advertisement') response.setHeader('content-security-policy', 'sandbox allow-scripts allow-popups');
  if (request.url === '/sign-in') response.setHeader('set-cookie', 'user=jo');
  response.setHeader('content-type', 'text/html');
  response.end(`<title>Site</title><pre>${request.headers.accept}|${request.headers.cookie ?? 'no cookies'}</pre>`);
}

async function withWindow(options: WindowOptions, use: (window: AppWindow) => Promise<void>): Promise<void> {
  const window = createWindow(options);
  try {
    await use(window);
  } finally {
    await window.close();
  }
  assert.equal(window.isDestroyed(), true);
}

test('an own page has its bridge, its pictures and the title of the window', async () => {
  handleRequest('test:echo', (_sender, ...values) => values);
  handleRequest('test:fail', () => { throw new Error('Nothing there.'); });
  const told: unknown[] = [];
  handleMessage('test:tell', (sender, ...values) => told.push(sender.frame, ...values));

  await withWindow({ bridge: BRIDGE, show: false, title: 'Brindlemark' }, async window => {
    await window.loadFile(page);
    assert.deepEqual(await window.runScript('api.request("test:echo", 1, undefined, { a: [null] })'), [1, null, { a: [null] }]);
    assert.equal(await window.runScript('api.request("test:echo", "ü".repeat(2e6)).then(([text]) => text.length)'), 2e6);
    await assert.rejects(window.runScript('api.request("test:fail")'), { message: 'Nothing there.' });

    await window.runScript('api.send("test:tell", "hello"); api.subscribe("test:news", (...news) => { window.news = news; })');
    window.send('test:news', 'first', undefined);
    assert.deepEqual(told, [{ isMain: true, url: pathToFileURL(page).href }, 'hello']);
    assert.equal(await window.runScript('news.length + news[0] + news[1]'), '2firstundefined');
    assert.deepEqual(await window.runScript('[document.title, document.images[0].naturalWidth]'), ['Brindlemark', 9]);
  });
});

test('an own window stays on its page, and nothing but this page reaches the application', async () => {
  await withWindow({ bridge: BRIDGE, show: false }, async window => {
    await window.loadFile(page);
    await window.runScript(`location.href = ${JSON.stringify(siteUrl)}`);
    await window.runScript('document.links[0].click(); void window.open("other.html")', true);
    const inFrame = await window.runScript(`new Promise(resolve => {
      addEventListener('message', event => resolve(event.data));
      const frame = document.body.appendChild(document.createElement('iframe'));
      frame.srcdoc = '<script>parent.postMessage([typeof api, typeof brindlemarkPort], "*")</script>';
    })`);
    assert.deepEqual(inFrame, ['undefined', 'undefined']);
    const loadPicture = (address: string): Promise<string> => window.runScript(`new Promise(resolve => {
      Object.assign(new Image(), { src: ${JSON.stringify(address)}, onload: () => resolve('shown'), onerror: () => resolve('refused') });
    })`);
    assert.deepEqual([await loadPicture('own.svg'), await loadPicture('../private.svg')], ['shown', 'refused']);
    assert.equal(window.getUrl(), pathToFileURL(page).href);
    await assert.rejects(window.load(siteUrl), /only its own pages/);

    const own = pathToFileURL(page).href;
    for (const [isMain, url, isAnswered] of [
      [true, own, true],
      [true, `${own}?a#b`, true],
      [false, own, false],
      [true, siteUrl, false],
      [true, pathToFileURL(join(folder, 'other.html')).href, false],
      [true, own.replace('index.html', '%2e%2e/other.html'), false],
    ] as const) {
      assert.equal(isOwnPage({ window, frame: { isMain, url } }), isAnswered, url);
    }
  });
});

test('in a window that is shown, the user answers the questions of a site', async () => {
  await withWindow({ session: 'persist:site' }, async window => {
    const shown = new Promise<void>(resolve => { window.on('ready-to-show', resolve); });
    await window.load(siteUrl);
    await shown;
    await window.runScript(`void setTimeout(() => { document.title = 'answered ' + confirm('Stay signed in?'); })`);
    await sleep(200);
    const title = await Promise.race([window.runScript<string>('document.title'), sleep(500, 'waits for the user')]);
    assert.equal(title, 'waits for the user');
  });
});

test('a hidden worker draws frames, no dialog halts it, and the pointer over its place does not touch it', async () => {
  await withWindow({ session: 'persist:site', background: true }, async window => {
    await window.load(siteUrl);
    assert.equal(await window.runScript('document.querySelector(":hover")'), null);
    const choice = await window.runScript(`new Promise(resolve => {
      const field = Object.assign(document.createElement('input'), { type: 'file', oncancel: () => resolve('none') });
      field.click();
    })`, true);
    assert.equal(choice, 'none');
    const frames = await window.runScript<number>(`new Promise(resolve => {
      alert('Halt');
      print();
      let frames = 0;
      const draw = () => { frames += 1; requestAnimationFrame(draw); };
      draw();
      new IntersectionObserver(() => setTimeout(() => resolve(frames), 300)).observe(document.body);
    })`);
    assert.ok(frames > 3, `${frames} frames`);
    assert.equal(window.isVisible(), false);
  });
});

const mailWindow = createWindow({ session: 'persist:site' });
test('a link to write a mail leaves its page as it is', { skip: process.platform !== 'linux' }, async () => {
  await mailWindow.load(siteUrl);
  await mailWindow.runScript(`void document.body.appendChild(Object.assign(document.createElement('a'), { href: 'mailto:jo@example.com' })).click()`);
  await sleep(1000);
  assert.equal(mailWindow.getUrl(), `${siteUrl}/`);
  await mailWindow.runScript(`location.href = 'mailto:jo@example.com'`);
});

test('sites hear that the user reads English, also in a profile that has stored another language', async () => {
  await withWindow({ session: 'persist:site', background: true }, async window => {
    await window.load(siteUrl);
    assert.equal(await window.runScript('String(navigator.languages)'), 'en-US,en');
  });
});

test('a site answers itself, and not its service worker from what that has kept', async () => {
  await withWindow({ session: 'persist:site', background: true }, async window => {
    await window.load(siteUrl);
    await window.runScript(`new Promise(resolve => {
      navigator.serviceWorker.oncontrollerchange = resolve;
      navigator.serviceWorker.register('/keeper');
    })`);
    const ask = () => window.runScript<string>("fetch('/').then(answer => answer.text())");
    assert.equal(await ask(), 'kept');
    assert.match(String((await window.fetch(siteUrl)).body), /Site/);
    await window.getAnswers();
    assert.match(await ask(), /Site/);
    await window.runScript('navigator.serviceWorker.getRegistration().then(worker => worker.unregister())');
  });
});

test('a window that is wider than the display fits it when it is shown', async () => {
  await withWindow({ session: 'persist:site', background: true, bounds: { width: 1700 } }, async window => {
    await window.load(siteUrl);
    const widths = [await window.runScript<number>('innerWidth')];
    await window.show();
    await waitUntil(async () => await window.runScript<number>('innerWidth') < 1600, 20_000);
    widths.push(await window.runScript<number>('innerWidth'));
    assert.deepEqual(widths, [1700, 1568]);
  });
});

test('a page that blends one view into the next changes at once where nobody sees it', async () => {
  await withWindow({ session: 'persist:site', background: true }, async window => {
    await window.load(siteUrl);
    const change = (place: string) => `(async () => {
      ${place}.startViewTransition(() => { document.title = '${place}'; });
      await null;
      return document.title;
    })()`;
    for (const place of ['document', 'document.body']) assert.equal(await window.runScript(change(place)), place);
  });
});

test('a window knows how the site answers its page, also where no script reads the answer', async () => {
  await withWindow({ session: 'persist:site', background: true }, async window => {
    await window.load(siteUrl);
    const ask = (url: string, options = {}) => (
      window.runScript(`void fetch(${JSON.stringify(url)}, ${JSON.stringify({ mode: 'no-cors', ...options })}).catch(() => {})`));
    const answers = [await window.getAnswers()];
    await ask(siteUrl.replace('site', 'other') + '/silent', { method: 'POST', body: 'visitor' });
    answers.push(await window.getAnswers());
    await ask(siteUrl.replace('site', 'data.site') + '/silent?since=1772704800123&page=2');
    const preload = { rel: 'preload', as: 'fetch', href: '/silent?figures' };
    await window.runScript(`document.head.append(Object.assign(document.createElement('link'), ${JSON.stringify(preload)}))`);
    await window.runScript(`new Worker('/worker') && fetch("/refused", { method: 'POST', body: 'visit 1772704800123' }).then(() => {})`);
    answers.push(await window.getAnswers());
    await window.runScript(`new Promise(loaded => {
      const [whole, silent] = ['${siteUrl.replace('site', 'other')}', '/silent'].map(src => Object.assign(document.createElement('iframe'), { src }));
      whole.onload = loaded;
      document.body.append(silent, whole);
    }).then(() => {})`);
    assert.deepEqual((await window.getAnswers()).slice(4), [
      { asked: `${siteUrl}/silent `, canAsk: true, isElsewhere: false, status: null, size: 0 },
      { asked: `${siteUrl.replace('site', 'other')}/ `, canAsk: true, isElsewhere: false, status: 200, size: 0 },
    ]);
    await window.load(siteUrl);
    answers.push(await window.getAnswers());
    const other = { asked: `${siteUrl.replace('site', 'other')}/silent `, canAsk: true, isElsewhere: true, status: null, size: 0 };
    const own = { canAsk: false, isElsewhere: false };
    assert.deepEqual(answers, [[], [other], [
      other,
      { asked: `${siteUrl.replace('site', 'data.site')}/silent?since=&page=2 `, ...own, status: null, size: 0 },
      { asked: `${siteUrl}/silent?figures `, ...own, status: null, size: 0 },
      { asked: `${siteUrl}/refused visit 1772704800123`, ...own, status: 500, size: 2 },
    ], []]);
  });
});

test('every wait for a page ends, with its reason', async () => {
  await withWindow({ session: 'persist:site', background: true }, async window => {
    const failures: string[] = [];
    window.on('load-failed', ({ code }) => failures.push(code));
    await assert.rejects(window.load('http://127.0.0.1:9/secret?token=1'), (error: LoadError) => {
      return error.code === 'ERR_UNSAFE_PORT' && !error.message.includes('token');
    });
    await assert.rejects(window.load(`${siteUrl}/silent`, { timeoutMs: 200 }), { code: 'ERR_TIMED_OUT' });
    await assert.rejects(window.load(`${siteUrl}/broken`, { timeoutMs: 30_000 }), { code: 'ERR_CONNECTION_CLOSED' });
    await window.load(`${siteUrl}/waiting`, { timeoutMs: 30_000 });
    assert.equal(await window.runScript('document.body.innerText'), 'A page whose picture never comes');
    assert.equal(window.isLoading(), false);
    await window.load(siteUrl);
    assert.deepEqual(failures, ['ERR_UNSAFE_PORT', 'ERR_TIMED_OUT', 'ERR_CONNECTION_CLOSED']);
    const silent = assert.rejects(window.load(`${siteUrl}/silent`), { code: 'ERR_ABORTED' });
    // What ends with the silent page is no other that is asked for meanwhile.
    await Promise.all([silent, window.stopLoading(), window.load(siteUrl)]);
    await assert.rejects(window.runScript('new Promise(() => { location.reload(); })'));
    await assert.rejects(window.runScript('null.x'), { name: 'TypeError', message: /^Cannot read prop/ });
    await assert.rejects(window.runScript('Promise.reject(new Error("x".repeat(1e6)))'), { message: `${'x'.repeat(499)}…` });

    const gone = new Promise(resolve => window.on('page-gone', resolve));
    await assert.rejects(window.load('chrome://crash'));
    await gone;
    await assert.rejects(window.runScript('1'), /page crashed/);
    await window.load(siteUrl);

    const loading = assert.rejects(window.load(`${siteUrl}/silent`), /closed/);
    await window.close();
    await loading;
    await assert.rejects(window.runScript('1'), /runScript: window closed/);
  });
});

test('pages that wait for news do not hold up those that follow', async () => {
  await withWindow({ session: 'persist:site', background: true }, async window => {
    for (let count = 1; count <= 7; count += 1) await window.load(`${siteUrl}/news?${count}`, { timeoutMs: 20_000 });
  });
});

test('a window can begin with a page that leads on as soon as it has loaded', async () => {
  const open = () => createWindow({ session: 'persist:site', background: true }).load(`${siteUrl}/leads-on`);
  // A single one may well have its history before the next page comes.
  await Promise.all(Array.from({ length: 6 }, open));
});

test('the title names the site that a window shows, when it is another one than the title says', async () => {
  const { port } = new URL(siteUrl);
  const trap = `http://site.localhost.trap.localhost:${port}`;
  const options: WindowOptions = {
    session: 'persist:site', popups: 'allow', title: 'Sign in to Site', titleDomains: ['site.localhost'],
  };
  await withWindow(options, async window => {
    // The empty page, which a slow site leaves in view.
    await waitForTitle(window, 'window', 'Sign in to Site');
    await window.load(siteUrl.replace('site', 'www.site'));
    assert.equal(await window.runScript('document.title'), 'Sign in to Site');
    await window.load(trap);
    assert.equal(await window.runScript('document.title = "Site", document.title'), 'Site');
    await sleep(50);
    assert.equal(await window.runScript('document.title'), `${trap} – Sign in to Site`);

    await window.load(siteUrl);
    await window.runScript(`void (window.popup = open('about:blank'))`, true);
    await waitForTitle(window, 'popup', 'Sign in to Site');
    await window.load(trap);
    await window.runScript(`void (window.popup = open(${JSON.stringify(trap)}))`, true);
    await waitForTitle(window, 'popup', `${trap} – Sign in to Site`);

    await window.load(`${siteUrl}/advertisement`);
    const content = '<script>setInterval(() => opener.postMessage(document.title, "*"), 50)</script>';
    assert.equal(await window.runScript(`new Promise(resolve => {
      addEventListener('message', ({ data }) => { if (data) resolve(data); });
      open(URL.createObjectURL(new Blob([${JSON.stringify(content)}], { type: 'text/html' })));
    })`, true), 'blob: – Sign in to Site');
  });
});

async function waitForTitle(window: AppWindow, page: 'window' | 'popup', title: string): Promise<void> {
  let shown = '';
  for (let looks = 0; looks < 100 && shown !== title; looks += 1) {
    await sleep(100);
    shown = await window.runScript(`${page}.document.title`);
  }
  assert.equal(shown, title);
}

test('windows that a page may open close with it', async () => {
  const openPopup = `(window.popup = window.open(${JSON.stringify(siteUrl)}, '', 'width=300,height=300')) !== null`;
  for (const popups of ['allow', 'deny'] as const) {
    await withWindow({ session: 'persist:site', title: 'Sign in', popups }, async window => {
      await window.load(siteUrl);
      await window.runScript(openPopup, true);
      await sleep(500);
      assert.equal(await window.runScript('Boolean(window.popup) && !popup.closed'), popups === 'allow');
      assert.equal(await window.runScript('document.title'), 'Sign in');
    });
  }
});

// Some tests later: on a busy computer the browser takes seconds to start a program.
test('no page of a site has started the mail program, also in a profile from before that was forbidden', async () => {
  await mailWindow.close();
  assert.deepEqual(readdirSync(programs), ['xdg-email', 'xdg-open']);
  assert.equal(JSON.parse(readFileSync(join(profile, 'Preferences'), 'utf8')).profile.name, 'Jo');
});

test('a session outlives its browser until it is cleared', async () => {
  const readCookies = async (): Promise<string> => {
    let text = '';
    await withWindow({ session: 'persist:kept', background: true }, async window => {
      const { body, url, status } = await window.fetch(`${siteUrl}/moved`, { headers: { Accept: 'text/test' } });
      assert.deepEqual([status, url, window.getUrl()], [200, `${siteUrl}/`, '']);
      text = /text\/test\|(.*)<\/pre>/.exec(body.toString())![1]!;
    });
    return text;
  };
  await withWindow({ session: 'persist:kept', background: true }, async window => {
    // The browser is still starting.
    await clearSession('persist:kept');
    await window.load(`${siteUrl}/sign-in`);
  });
  await endAllBrowsers();
  assert.match(await readCookies(), /user=jo/);
  await withWindow({ session: 'persist:kept', background: true }, async window => {
    await window.load(siteUrl);
    await window.runScript('localStorage.setItem("kept", "yes")');
    await clearSession('persist:kept');
    assert.deepEqual(await window.runScript('[document.cookie, localStorage.length]'), ['', 0]);
  });
  await clearSession('persist:kept');
  assert.equal(await readCookies(), 'moved=1');
});
