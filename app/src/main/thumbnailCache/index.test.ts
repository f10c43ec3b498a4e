/*
 * Exercises the thumbnail cache with real downloads from a local HTTP server, real files and a
 * test database. A test sets `answer` to decide how the server responds, and `requests` records
 * what was asked, so counting them tells a cached picture from a new download. The database is
 * shared and nothing here empties it between tests, so inserted rows remain for later ones; a new
 * cache starts without pending downloads or silent servers. The last tests call
 * `downloadThumbnail` directly.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, afterEach, before, test } from 'node:test';

import { safeCacheFilename, toThumbnailKey } from '../common/fileNames.ts';
import { createTestFolder, openTestDatabase } from '../database/assetDb/testDatabase.ts';
import { downloadThumbnail, MAX_THUMBNAIL_BYTES } from './download.ts';
import { createThumbnailCache } from './index.ts';

/**
 * The first three bytes are all that `detectImageMime` compares for a JPEG; the rest is filler.
 */
const jpeg = Buffer.from([0xff, 0xd8, 0xff, 0xe0, 1, 2, 3]);

const db = openTestDatabase();
let requests: IncomingMessage[] = [];
/**
 * Stays as the previous test left it, so a test that downloads has to set it before its first
 * request.
 */
let answer: (response: ServerResponse, path: string) => void;
const server = createServer((request, response) => {
  requests.push(request);
  answer(response, request.url!);
});
let host: string;

before(() => new Promise<void>(ready => {
  server.listen(0, '127.0.0.1', () => {
    host = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    ready();
  });
}));
after(() => {
  server.closeAllConnections();
  server.close();
});
afterEach(() => { requests = []; });

function createCache() {
  const folder = join(createTestFolder(), 'thumbnails');
  // The folder doesn't exist yet: tests that put files there themselves have to create it first.
  return { folder, ...createThumbnailCache(db, folder) };
}

test('the names of one file give one key, and every key a name that a file can have', () => {
  for (const name of ['Photo.JPG', ' photo.jpg ', 'C:\\Shoots\\photo.jpg', 'shoots/photo.jpg/', 'ｐｈｏｔｏ.jpg']) {
    assert.equal(toThumbnailKey(name), 'photo.jpg', name);
  }
  // Unlike the key, the file name has an underscore for each character that is not allowed. An
  // empty result means that there is no file to look for.
  for (const [key, filename] of [
    ['a:b.jpg', 'a_b.jpg'], ['../../etc/passwd', 'passwd'], ['..', '_'], ['a\u0000b|?*.jpg', 'a_b___.jpg'],
    ['/', ''], [null, ''],
  ] as const) {
    assert.equal(safeCacheFilename(key), filename, String(key));
  }
});

test('a picture is downloaded once, kept, and served to the pages', async () => {
  answer = (response, path) => {
    if (path === '/moved') response.writeHead(302, { location: '/1' }).end();
    else response.end(jpeg);
  };
  const cache = createCache();
  assert.equal(await cache.findCachedThumbnail('My sea: 1.JPG'), null);

  const address = 'pallorin-thumbnail://cache/my%20sea%3A%201.jpg';
  // Both spellings share one key, so the second call joins the download of the first. With the
  // later call, three calls cost one download, which is two requests because of the redirect.
  const both = ['My sea: 1.JPG', 'my sea: 1.jpg'].map(name => cache.resolveThumbnail(name, `${host}/moved`));
  assert.deepEqual(await Promise.all(both), [address, address]);
  assert.equal(await cache.resolveThumbnail('My sea: 1.JPG', `${host}/moved`), address);
  assert.deepEqual(requests.map(request => request.url), ['/moved', '/1']);
  // The file name has an underscore where the address keeps the encoded colon: the address carries
  // the key, and the name is derived from it again on reading.
  assert.deepEqual(readdirSync(cache.folder), ['my sea_ 1.jpg']);

  assert.equal(await cache.findCachedThumbnail('My sea: 1.JPG'), address);
  assert.deepEqual(await cache.answerThumbnailRequest(address), {
    status: 200,
    headers: {
      'Content-Type': 'image/jpeg',
      'Cache-Control': 'public, max-age=31536000, immutable',
      'X-Content-Type-Options': 'nosniff',
    },
    body: jpeg,
  });
});

test('a picture comes in a type that is kept, also for the longest name that a file can have', async () => {
  // A request that offers AVIF would get bytes that match no known signature, and the picture
  // would not be kept.
  answer = response => response.end(requests.at(-1)!.headers.accept!.includes('avif') ? 'an AVIF' : jpeg);
  const cache = createCache();
  // 251 letters and the ending make 255 characters, which is still stored under its own name.
  const name = `${'a'.repeat(251)}.jpg`;
  assert.ok(await cache.resolveThumbnail(name, host));
  assert.deepEqual(readdirSync(cache.folder), [name]);

  // Each has only 134 characters but 264 bytes in UTF-8. They differ in nothing but the ending, so
  // shortening them must not make them one file.
  const tooLong = ['jpg', 'png'].map(type => `${'ж'.repeat(130)}.${type}`);
  // The second round has to find the files of the first: one request from above and two from here
  // make three.
  for (const longer of [...tooLong, ...tooLong]) assert.ok(await cache.resolveThumbnail(longer, host));
  assert.equal(requests.length, 3, 'each is kept, apart from the other');
  await cache.forgetThumbnails(tooLong);
  assert.deepEqual(readdirSync(cache.folder), [name]);
});

test('pages get nothing but pictures of the cache', async () => {
  const cache = createCache();
  mkdirSync(cache.folder);
  // This is a valid picture, so the 404 below comes from the path and not from the content.
  writeFileSync(join(cache.folder, '..', 'outside.jpg'), jpeg);
  // '..%2Foutside.jpg' loses its folder part and is looked up inside the cache, where it is
  // missing. The last path ends in an incomplete escape, which can't be decoded, hence 400.
  for (const [path, status, text] of [
    ['missing.jpg', 404, 'Not found'], ['..%2Foutside.jpg', 404, 'Not found'], ['', 404, 'Not found'],
    ['%E0%A4%A', 400, 'Bad request'],
  ] as const) {
    const response = await cache.answerThumbnailRequest(`pallorin-thumbnail://cache/${path}`);
    assert.deepEqual([response.status, String(response.body)], [status, text], path);
  }
});

test('an answer waits a second for its pictures at most, a long list not at all, and the downloads go on', async () => {
  const responses: ServerResponse[] = [];
  // Responses are held open without an answer, which makes the server a silent one until they are
  // ended below.
  answer = response => responses.push(response);
  const cache = createCache();
  assert.equal(await cache.takeCachedThumbnail('listed.jpg', `${host}/0`), `${host}/0`);

  const startedAt = performance.now();
  const names = Array.from({ length: 9 }, (_, index) => `${index + 1}.jpg`);
  // The nine waits run side by side and give up together after a second, which marks the host as
  // silent.
  const shown = await Promise.all(names.map((name, index) => cache.waitForThumbnail(name, `${host}/${index + 1}`)));
  assert.deepEqual(shown, names.map((_, index) => `${host}/${index + 1}`));
  // Later answers don't wait for the silent server again.
  for (const name of names) assert.equal(await cache.waitForThumbnail(`next ${name}`, `${host}/10`), `${host}/10`);
  // Waiting a second for each of the nine later names in turn would alone exceed this limit.
  assert.ok(performance.now() - startedAt < 5000);
  // 'listed.jpg' and three of the numbered pictures hold the four turns; the others queue without
  // having sent a request.
  assert.equal(responses.length, 4, 'few at a time');

  // Has to change before the held responses end: the queued downloads start as turns come free and
  // would otherwise be held, too.
  answer = response => response.end(jpeg);
  for (const response of responses) response.end(jpeg);
  const cached = 'pallorin-thumbnail://cache/';
  assert.equal(await cache.resolveThumbnail('1.jpg', `${host}/1`), `${cached}1.jpg`);
  assert.equal(await cache.waitForThumbnail('listed.jpg', `${host}/0`), `${cached}listed.jpg`);
  assert.equal(await cache.takeCachedThumbnail('listed.jpg', null), `${cached}listed.jpg`);
  // A host that still counted as silent would give the remote address here, as this picture was
  // not asked for before.
  assert.equal(await cache.waitForThumbnail('new.jpg', `${host}/11`), `${cached}new.jpg`, 'a server that answers again');
});

test('a damaged file counts as missing and is replaced', async () => {
  answer = response => response.end(jpeg);
  const cache = createCache();
  mkdirSync(cache.folder);
  writeFileSync(join(cache.folder, 'sea.jpg'), 'half a pic');
  assert.equal(await cache.findCachedThumbnail('sea.jpg'), null);
  assert.equal(await cache.resolveThumbnail('sea.jpg', null), null);
  assert.ok(await cache.resolveThumbnail('sea.jpg', host));
  assert.deepEqual(readFileSync(join(cache.folder, 'sea.jpg')), jpeg);
});

test('a name that one agency has for two items gets no shared picture', async () => {
  answer = response => response.end(jpeg);
  const cache = createCache();
  const addItem = db.prepare(`
    INSERT INTO assets (agency_id, source_id, raw_json, original_filename, first_seen_at, last_seen_at)
    VALUES (?, ?, '{}', ?, '', '')`);
  addItem.run('adobe', '1', 'sunset.jpg');
  addItem.run('pond5', '2', 'sunset.jpg');
  assert.ok(await cache.resolveThumbnail('sunset.jpg', host));

  // The second item of the same agency makes the name ambiguous, in spite of its different case.
  // The file is still in the cache, but the name no longer has a key that leads to it.
  addItem.run('pond5', '3', 'Sunset.JPG');
  assert.equal(await cache.resolveThumbnail('sunset.jpg', host), null);
  assert.equal(await cache.findCachedThumbnail('sunset.jpg'), null);
});

test('the pictures of files that no agency has any more are removed', async () => {
  answer = response => response.end(jpeg);
  const cache = createCache();
  db.exec(`
    INSERT INTO assets (agency_id, source_id, raw_json, original_filename, first_seen_at, last_seen_at)
    VALUES ('pond5', '9', '{}', 'Kept.JPG', '', '')`);
  for (const name of ['kept.jpg', 'IMG_0001.jpg', 'my: sea.jpg']) await cache.resolveThumbnail(name, host);
  // 'kept.jpg' stays because the item 'Kept.JPG' matches it in lower case. The next two reach
  // their files only through the same normalising as on storing, and a name without a file must
  // not fail.
  await cache.forgetThumbnails(['kept.jpg', 'shoot/IMG_0001.jpg', 'My: sea.jpg', 'never.jpg']);
  assert.deepEqual(readdirSync(cache.folder), ['kept.jpg']);
});

test('a picture that cannot be stored leaves nothing behind, and the next call tries again', async t => {
  answer = response => response.end(jpeg);
  const warnings = t.mock.method(console, 'warn', () => {});
  const cache = createCache();
  // A folder with content takes the picture's place, so the file can be neither read nor replaced.
  mkdirSync(join(cache.folder, 'sea.jpg', 'in the way'), { recursive: true });
  for (const attempt of [1, 2]) {
    assert.equal(await cache.resolveThumbnail('sea.jpg', host), null);
    // A failure is not remembered: each attempt sends a request of its own.
    assert.equal(requests.length, attempt);
  }
  assert.deepEqual(readdirSync(cache.folder), ['sea.jpg']);
  assert.equal(warnings.mock.calls.at(-1)?.arguments[0], '[thumbnail-cache] Could not store thumbnail:');
});

for (const [what, respond] of [
  ['a page', response => response.end('<html>')],
  ['an error with a picture', response => response.writeHead(404).end(jpeg)],
  ['an empty body', response => response.end()],
  ['a picture that says it is too large', response => {
    // Announces 20 MiB but sends seven bytes and never ends, so the refusal has to come from the
    // header alone.
    response.writeHead(200, { 'content-length': 20 * 1024 * 1024 }).write(jpeg);
  }],
  // Its end never comes: only a reader that stops at the limit gets an answer.
  ['a picture that grows past the limit', response => {
    response.write(jpeg);
    response.write(Buffer.alloc(MAX_THUMBNAIL_BYTES));
  }],
] as [string, (response: ServerResponse) => void][]) {
  test(`${what} is no picture, and the connection ends`, async () => {
    let closed: Promise<void>;
    answer = response => {
      // The listener is attached before the answer starts, so the event can't be missed. For the
      // answers without an end, it comes only when the downloader drops the connection.
      closed = new Promise(settle => response.once('close', settle));
      respond(response);
    };
    assert.equal(await downloadThumbnail(host), null);
    await closed!;
  });
}

test('a picture of exactly the limit is taken', async () => {
  // `Buffer.concat` fills up to the given length with zeros, which gives exactly 15 MiB with a
  // JPEG's beginning.
  answer = response => response.end(Buffer.concat([jpeg], MAX_THUMBNAIL_BYTES));
  assert.equal((await downloadThumbnail(host))?.length, MAX_THUMBNAIL_BYTES);
});

test('a download that hangs or breaks off ends without a picture', async t => {
  const warnings = t.mock.method(console, 'warn', () => {});
  // The headers and some bytes arrive but no end does, so the time limit has to cover the body as
  // well.
  answer = response => response.write(jpeg);
  assert.equal(await downloadThumbnail(host, { timeoutMs: 100 }), null);
  answer = response => { response.write(jpeg, () => response.destroy()); };
  assert.equal(await downloadThumbnail(host), null);
  assert.equal(warnings.mock.callCount(), 2);
});

test('only web addresses are asked', async () => {
  // The first two parse as addresses but have another protocol; the last two don't parse at all.
  for (const address of ['ftp://example.com/1.jpg', 'file:///etc/hosts', './Media/sales/payout.svg', '']) {
    assert.equal(await downloadThumbnail(address), null, address);
  }
});
