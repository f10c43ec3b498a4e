/*
 * Runs the update service, the download and the daily check against a local HTTP server and real
 * temporary folders. `setUp` builds a service whose quits are counted and whose opened files are
 * recorded, so the tests can follow an update from check through download to install. Faults are
 * made by replacing the server's routes. The tests of the daily check replace the clock and the
 * intervals but keep real network traffic, so they have to wait for each check to end before
 * moving time on.
 */
import assert from 'node:assert/strict';
import {
  appendFileSync, chmodSync, existsSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, statSync, symlinkSync,
  writeFileSync,
} from 'node:fs';
import type { RequestListener } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';

import { answer, createInstaller, redirect, startUpdateServer } from '../../../../tests/support/updateServer.ts';
import { startDetached } from '../../platform/opening.ts';
import { createDailyCheck } from './dailyCheck.ts';
import { downloadArtifact } from './download.ts';
import { createUpdateService, type UpdateServiceOptions } from './service.ts';

/**
 * A fresh folder for each call, removed when the test ends.
 */
function createFolder(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'brindlemark-updates-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/**
 * Defaults to version 1.0.0 on linux-x64, whatever computer runs the tests. The given options come
 * last in the service's options and so replace the defaults.
 */
async function setUp(t: TestContext, options: Partial<UpdateServiceOptions> = {}) {
  const server = await startUpdateServer(t);
  const directory = createFolder(t);
  const shown: string[] = [];
  let quits = 0;
  const service = createUpdateService({
    currentVersion: '1.0.0', platform: 'linux', arch: 'x64', manifestUrl: server.manifestUrl, publicKey: server.publicKey,
    allowLocalhost: true, directory, quit: () => { quits += 1; }, quitDelayMs: 0,
    desktop: {
      // Opening and showing are only recorded, but `startDetached` is the real one, so a test with
      // the platform 'win32' truly runs the file.
      openPath: async path => void shown.push(path),
      showInFolder: async path => void shown.push(path),
      startDetached,
    },
    ...options,
  });
  return { server, service, directory, shown, getQuits: () => quits };
}

// The line break after 1.1.0 in the second case must not reach the state, which reports a plain
// '1.1.0'. There 1.0.0 is below the minimum 1.0.1, so the update is required. A running 1.2.0 is
// newer than the offer and stays current. The last manifest contradicts itself, with a minimum
// above its own version.
for (const [currentVersion, manifest, expected] of [
  ['1.0.0', { version: '1.1.0', minimumVersion: '1.0.0' }, { status: 'available' }],
  ['1.0.0', { version: '1.1.0\n', minimumVersion: '1.0.1' }, { status: 'required' }],
  ['1.1.0', { version: '1.1.0', minimumVersion: '1.1.0' }, { status: 'current' }],
  ['1.2.0', { version: '1.1.0', minimumVersion: '1.1.0' }, { status: 'current' }],
  ['1.0.0', { version: '1.1.0', minimumVersion: '1.1.0', artifacts: {} }, { status: 'unavailable', reason: 'no-artifact' }],
  ['1.0.0', { version: '1.1.0', minimumVersion: '1.2.0' }, { status: 'unavailable', reason: 'invalid-manifest' }],
] as const) {
  test(`${currentVersion} meets ${JSON.stringify(manifest)}: ${expected.status}`, async t => {
    const { server, service } = await setUp(t, { currentVersion });
    server.publish(manifest);
    // The second check starts while the first is still under way and is turned away as busy
    // instead of asking the server again.
    assert.deepEqual(await Promise.all([service.check(), service.check()]), [expected, { status: 'busy' }]);
    const isOffered = expected.status === 'available' || expected.status === 'required';
    const { phase, required, latest } = service.getState();
    // Without an offer, `latest` stays at the running version.
    assert.deepEqual([phase, required, latest], isOffered
      ? ['available', expected.status === 'required', '1.1.0']
      : ['idle', false, currentVersion]);
  });
}

test('without a server or a key no check runs', async t => {
  for (const options of [{ manifestUrl: '' }, { publicKey: '' }]) {
    const { server, service } = await setUp(t, options);
    assert.deepEqual(await service.check(), { status: 'disabled' });
    assert.equal(service.getState().phase, 'idle');
    // The missing setting is noticed before the server is asked.
    assert.deepEqual(server.requests, []);
  }
});

test('a new version is downloaded, verified and shown to the user', async t => {
  const { server, service, directory, shown, getQuits } = await setUp(t);
  const installer = createInstaller(150);
  server.publish({ notes: 'Faster.' }, installer);
  // Two leftovers carry the prefix of downloads, one of them unfinished, and must go. The third
  // file belongs to somebody else and must stay.
  for (const name of ['Brindlemark-0.9.0-linux-x64.AppImage', 'Brindlemark-1.0.5-linux-x64.AppImage.part', 'other.txt']) {
    writeFileSync(join(directory, name), 'old');
  }
  const reports: number[] = [];
  // Reports with 0 received are left out, so that only arriving data is counted.
  service.onChange(({ phase, received }) => { if (phase === 'downloading' && received > 0) reports.push(received); });
  assert.equal((await service.startDownload()).phase, 'idle', 'nothing has been offered');
  await service.check();

  const startedAt = performance.now();
  const downloading = service.startDownload();
  assert.equal((await service.startDownload()).phase, 'downloading', 'a second one changes nothing');
  // A check during a download answers from what is known already. The list of requests below shows
  // that the manifest was fetched just once.
  assert.deepEqual(await service.check(), { status: 'available' });
  const { phase, received, total, notes } = await downloading;
  assert.deepEqual([phase, received, total, notes], ['ready', installer.size, installer.size, 'Faster.']);
  // The first piece, the last one, and between them at most one report every 100 ms.
  assert.ok(reports.length <= 2 + (performance.now() - startedAt) / 100, `${reports.length} reports`);
  // The last report must be the full size, even if it comes within 100 ms of the one before, or
  // the progress would stop short of the end.
  assert.equal(reports.at(-1), installer.size);
  assert.deepEqual(server.requests, ['/latest.json', '/installer']);

  const file = join(directory, 'Brindlemark-1.1.0-linux-x64.AppImage');
  assert.deepEqual(readdirSync(directory).sort(), ['Brindlemark-1.1.0-linux-x64.AppImage', 'other.txt']);
  const installed = await service.install();
  assert.deepEqual([installed.phase, installed.installMessage, shown], ['installed', 'update-show-file', [file]]);
  // The Linux way of installing sets the mode to 0o755, which contains all three execute bits,
  // 0o111.
  assert.equal(statSync(file).mode & 0o111, 0o111);
  // With a delay of 0 a wrongly planned quit would have happened by now. On Linux the user starts
  // the new file by hand, so the application goes on running.
  await sleep(20);
  assert.equal(getQuits(), 0);
});

/**
 * Each entry builds a faulty answer from the sound installer's bytes. The third keeps the size but
 * sends zeros, so only the checksum can tell it apart.
 */
const faults: [fault: string, code: string, createAnswer: (installer: Buffer, port: number) => RequestListener][] = [
  ['more than announced', 'bad-download', installer => answer(Buffer.concat([installer, Buffer.from('x')]))],
  ['less than announced', 'bad-download', installer => answer(installer.subarray(1))],
  ['another file of that size', 'bad-download', installer => answer(Buffer.alloc(installer.length))],
  ['a refusal', 'network', () => (_request, response) => void response.writeHead(503).end('busy')],
  ['only a beginning', 'network', installer => (_request, response) => {
    // The full length is promised, nine bytes less are sent, and then the connection breaks. The
    // transfer itself fails, which makes this a network error and not a mismatch.
    response.writeHead(200, { 'content-length': installer.length });
    response.write(installer.subarray(9), () => response.destroy());
  }],
  ['an address without HTTPS', 'insecure-url', (_installer, port) => redirect(`http://0.0.0.0:${port}/latest.json`)],
];

for (const [fault, code, createAnswer] of faults) {
  test(`a download that brings ${fault} leaves nothing behind and can be tried again`, async t => {
    const { server, service, directory } = await setUp(t);
    const installer = createInstaller(2);
    server.publish({}, installer);
    // Kept for the second attempt, which must succeed with the same service after the failure.
    const soundAnswer = server.routes['/installer']!;
    await service.check();
    // The installer is offered as a stream and is gathered into one buffer, so that the faults can
    // cut or extend it.
    server.routes['/installer'] = createAnswer(Buffer.concat(await installer.stream().toArray()), server.port);
    const { phase, error } = await service.startDownload();
    assert.deepEqual([phase, error, readdirSync(directory)], ['error', code, []]);
    // After a failed download there is nothing to install, so the call leaves the error standing.
    assert.equal((await service.install()).phase, 'error');

    server.routes['/installer'] = soundAnswer;
    assert.equal((await service.startDownload()).phase, 'ready');
  });
}

test('a download ends when it is cancelled or nothing more arrives, and never deletes the running program', async t => {
  const { server, service, directory: folder } = await setUp(t);
  // The running program has the prefix of downloads and would be deleted as a leftover if its path
  // were not recognised.
  const runningFile = join(realpathSync(folder), 'Brindlemark-1.0.0-linux-x64.AppImage');
  writeFileSync(runningFile, 'running');
  const directory = join(createFolder(t), 'link');
  // The download gets the folder by way of a link, while `runningFile` is the real path. The two
  // match only because the download resolves its folder first. The type 'junction' matters on
  // Windows alone.
  symlinkSync(folder, directory, 'junction');
  const { size, sha256 } = createInstaller(1);
  // Some bytes arrive and then nothing, without an end, so the download has to give up by itself
  // or be cancelled.
  server.routes['/installer'] = (_request, response) => void response.write('the first bytes');
  const download = (signal: AbortSignal, silenceMs?: number) => downloadArtifact({
    artifact: { kind: 'appimage', url: `${server.address}/installer`, sha256, size }, version: '1.1.0', platformKey: 'linux-x64',
    directory, runningFile, allowLocalhost: true, signal, silenceMs, onProgress: () => {},
  });
  // A silence of 200 ms is reported as 200 / 1000 = 0.2 seconds.
  await assert.rejects(download(new AbortController().signal, 200), {
    code: 'network', message: 'The download failed: nothing arrived for 0.2 seconds',
  });
  // No silence limit is given, so the usual 60 seconds apply and the caller's signal comes first.
  // That makes it a cancellation and not a network error.
  await assert.rejects(download(AbortSignal.timeout(200)), { code: 'cancelled', message: 'The download was cancelled.' });
  // Both partial files are gone, and the running program is still there.
  assert.deepEqual(readdirSync(directory), ['Brindlemark-1.0.0-linux-x64.AppImage']);

  server.publish({});
  // This time not even headers arrive, so the cancellation meets a request that is still waiting
  // for its answer.
  server.routes['/installer'] = () => {};
  await service.check();
  const downloading = service.startDownload();
  // Gives the download time to get under way before it is cancelled.
  await sleep(50);
  service.cancel();
  assert.equal((await downloading).error, 'cancelled');
});

// Needs /dev/full, a Linux device on which each write fails as if the disk had no space left.
test('a full disk does not pass for a lost connection', { skip: process.platform !== 'linux' }, async t => {
  const server = await startUpdateServer(t);
  const installer = createInstaller(1);
  server.publish({}, installer);
  const directory = realpathSync(createFolder(t));
  // Has to be the exact name that the download gives its partial file. Opening it for writing
  // follows the link to the device.
  const fullFile = join(directory, 'Brindlemark-1.1.0-linux-x64.AppImage.part');
  symlinkSync('/dev/full', fullFile);
  await assert.rejects(downloadArtifact({
    artifact: { kind: 'appimage', url: `${server.address}/installer`, ...installer }, version: '1.1.0', platformKey: 'linux-x64',
    directory, allowLocalhost: true, signal: new AbortController().signal, onProgress: () => {},
    // The download would first delete any other file in the folder.
    runningFile: fullFile,
  }), { code: 'disk-full' });
});

// The installer is a shell script, which Windows could not start. The platform 'win32' is merely
// an option here, chosen because its way of installing starts the file.
test('an installer is run as it was announced or not at all', { skip: process.platform === 'win32' }, async t => {
  const { server, service, directory, getQuits } = await setUp(t, { platform: 'win32' });
  // The script adds a line to this file at each run, which shows whether and how often it was
  // started. Its name lacks the prefix of downloads, so a new download leaves it alone.
  const witness = join(directory, 'witness');
  server.publish({}, createInstaller(1, Buffer.from(`#!/bin/sh\necho run >> '${witness}'\n`)));
  await service.check();
  await service.startDownload();
  // The extension follows the kind of the artifact and not the platform, hence an AppImage for
  // win32.
  const file = join(directory, 'Brindlemark-1.1.0-win32-x64.AppImage');

  // Not executable: the system refuses to start it.
  const refused = await service.install();
  // The content was still the announced one, so the file is kept after the failed start.
  assert.deepEqual([refused.phase, refused.error, existsSync(file)], ['error', 'install-failed', true]);

  // Now the system would start it, and the changed content is the only obstacle left. The original
  // lines are still in the script, so a start would leave the witness behind.
  chmodSync(file, 0o755);
  appendFileSync(file, 'echo tampered\n');
  const tampered = await service.install();
  assert.deepEqual([tampered.phase, tampered.error, existsSync(file)], ['error', 'bad-download', false]);
  // The file is deleted by now, and a further attempt must not run anything either.
  await service.install();
  assert.equal(existsSync(witness), false);

  // A download is possible again from the error state and brings back the sound file, once more
  // without the right to be run.
  await service.startDownload();
  chmodSync(file, 0o755);
  const installed = await service.install();
  assert.deepEqual([installed.phase, installed.installMessage], ['installed', 'update-started-installer']);
  // The script runs on its own and the quit follows from a timer, so both are awaited in whichever
  // order they come.
  while (!existsSync(witness) || getQuits() === 0) await sleep(10);
  assert.equal(readFileSync(witness, 'utf8'), 'run\n');
});

// The first check is due after 24 hours. If no server can be reached, the pause shrinks to one
// hour, which gives checks at hours 24, 25 and 26. A server that answers with a refusal is not
// offline, so the next check waits a full day.
for (const [what, manifestUrl, requests] of [
  ['no server answers', 'http://127.0.0.1:2/latest.json', 3], ['the server refuses', undefined, 1],
] as const) {
  test(`when ${what}, the daily check and the two hours after it make ${requests} in all`, async t => {
    const { service } = await setUp(t, manifestUrl && { manifestUrl });
    let checks = 0;
    service.onChange(({ phase }) => { checks += Number(phase === 'checking'); });
    // Only intervals and the date are replaced. `sleep` and `setImmediate` stay real, and the loop
    // below depends on them.
    t.mock.timers.enable({ apis: ['setInterval', 'Date'], now: Date.now() });
    createDailyCheck(service)(() => {});
    // Jumps to hour 22, so the four ticks end at hours 23 to 26, one before the check is due and
    // three from then on.
    t.mock.timers.setTime(Date.now() + 22 * 60 * 60 * 1000);
    for (let hour = 23; hour <= 26; hour += 1) {
      t.mock.timers.tick(60 * 60 * 1000);
      while (service.getState().phase === 'checking') await sleep(5);
      // Lets the daily check go on after its `await` and set the new pause before the clock moves
      // again.
      await new Promise(setImmediate);
    }
    assert.equal(checks, requests);
  });
}

test('the daily check tells of each version once, also when the computer has slept', async t => {
  const { server, service } = await setUp(t);
  const announced: string[] = [];
  t.mock.timers.enable({ apis: ['setInterval', 'Date'], now: Date.now() });
  const startDailyCheck = createDailyCheck(service);
  startDailyCheck(version => announced.push(version));
  // The second call must change nothing, neither adding a timer nor replacing the first listener.
  startDailyCheck(() => announced.push('a second call'));
  // Half a day is too early, so the many looks at the clock in between ask for nothing.
  t.mock.timers.tick(12 * 60 * 60 * 1000);
  assert.deepEqual(server.requests, []);
  // 1.0.0 is the running version and no news. The second 1.1.0 is a repetition, and so is the one
  // after null, which stands for a failed check: a failure must not make the service's news count
  // as new again.
  for (const version of ['1.0.0', '1.1.0', '1.1.0', null, '1.1.0', '1.2.0']) {
    if (version) server.publish({ version });
    else delete server.routes['/latest.json'];
    // Listens before the clock moves, so the end of the check can't be missed. The first change to
    // a phase other than 'checking' ends the wait and removes the listener.
    const checked = new Promise<void>(resolve => {
      const stop = service.onChange(({ phase }) => {
        if (phase === 'checking') return;
        stop();
        resolve();
      });
    });
    // The computer sleeps for a day, in which no timer goes on.
    t.mock.timers.setTime(Date.now() + 24 * 60 * 60 * 1000);
    // One minute is the distance between two looks at the clock, so the timer fires and finds a
    // day gone by.
    t.mock.timers.tick(60_000);
    await checked;
    // The phase changes before the daily check has handled the result. This wait lets it announce
    // the version before the next one is published.
    await new Promise(setImmediate);
  }
  assert.deepEqual(announced, ['1.1.0', '1.2.0']);
});
