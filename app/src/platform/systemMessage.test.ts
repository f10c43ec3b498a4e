import assert from 'node:assert/strict';
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';

import { showSystemMessage } from './systemMessage.ts';

test('a message is shown once, by the first program that there is', { skip: process.platform !== 'linux' }, async t => {
  const folder = mkdtempSync(join(tmpdir(), 'brindlemark-message-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const log = join(folder, 'log');
  for (const name of ['kdialog', 'xmessage']) {
    writeFileSync(join(folder, name), `#!/bin/sh\nprintf '%s|' ${name} "$@" >> '${log}'\n`);
    chmodSync(join(folder, name), 0o755);
  }
  const { PATH } = process.env;
  t.after(() => { process.env.PATH = PATH; });
  process.env.PATH = folder;
  await showSystemMessage('Brindlemark could not start', 'Install $(a browser) & start again.');
  const read = (): string => (existsSync(log) ? readFileSync(log, 'utf8') : '');
  for (let waits = 0; read() === '' && waits < 1000; waits += 1) await sleep(10);
  assert.equal(read(), 'kdialog|--title|Brindlemark could not start|--error|Install $(a browser) & start again.|');
});
