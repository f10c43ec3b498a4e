import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { type Socket, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { showOverBus } from './busNotifications.ts';
import { readValues, writeValues } from './dbusValues.ts';

const HEADER = 'yyyyuua(yv)';
const SERVER = '/org/freedesktop/Notifications';

/** A session bus with a desktop that shows notifications; returns what it is asked to show, and its voice. */
async function startDesktop(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'brindlemark-bus-'));
  const shown: unknown[][] = [];
  let client: Socket;
  const answers: Record<string, [signature: string, values: unknown[]]> = {
    GetCapabilities: ['as', [['actions', 'body', 'body-markup']]],
    Notify: ['u', [7]],
  };

  function send(type: number, fields: unknown[], [signature, values]: [string, unknown[]]): void {
    const body = writeValues(signature, values);
    const header = writeValues(HEADER, [108, type, 0, 1, body.length, 1, [...fields, [8, ['g', signature]]]]);
    client.write(Buffer.concat([header, Buffer.alloc(-header.length & 7), body]));
  }

  const server = createServer(socket => {
    client = socket;
    socket.on('data', data => {
      if (data.includes('AUTH')) return void socket.write('OK 1234\r\n');
      let message = data.includes('BEGIN') ? data.subarray('BEGIN\r\n'.length) : data;
      while (message.length > 0) {
        const { values: [, , , , length, serial, fields], end } = readValues(HEADER, message);
        const start = Math.ceil(end / 8) * 8;
        const member = fields.find(([code]: [number]) => code === 3)[1];
        if (member === 'Notify') shown.push(readValues('susssasa{sv}i', message, start).values);
        send(2, [[5, ['u', serial]]], answers[member] ?? ['', []]);
        message = message.subarray(start + length);
      }
    });
  });
  const environment = process.env;
  const path = join(folder, 'bus');
  await new Promise<void>(ready => server.listen(path, ready));
  process.env = { ...environment, DBUS_SESSION_BUS_ADDRESS: `unix:path=${path}` };
  t.after(() => {
    process.env = environment;
    client.destroy();
    server.close();
    rmSync(folder, { recursive: true });
  });
  const signal = (member: string, signature: string, values: unknown[]): void =>
    send(4, [[1, ['o', SERVER]], [2, ['s', 'org.freedesktop.Notifications']], [3, ['s', member]]], [signature, values]);
  return { shown, signal };
}

test('a click is heard also on a desktop that sends its window a token first', { skip: process.platform === 'win32' }, async t => {
  const { shown, signal } = await startDesktop(t);
  let clicks = 0;
  assert.equal(await showOverBus({ title: 'Sales', body: 'Salt & <sea>', onClick: () => { clicks += 1; } }), true);
  assert.deepEqual(shown.map(([, , , title, body]) => [title, body]), [['Sales', 'Salt &amp; &lt;sea&gt;']]);
  signal('ActivationToken', 'us', [7, 'token']);
  signal('ActionInvoked', 'us', [7, 'default']);
  signal('NotificationClosed', 'uu', [7, 2]);
  signal('ActionInvoked', 'us', [7, 'default']);
  for (let tries = 0; tries < 50 && clicks === 0; tries += 1) await sleep(20);
  await sleep(50);
  assert.equal(clicks, 1);
});
