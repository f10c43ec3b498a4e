import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { test } from 'node:test';

import { redactUrl } from './logger.ts';

const PROGRAM = `
  import { info } from '${import.meta.resolve('./logger.ts')}';
  info('first');
  process.stdin.once('data', () => {
    info('unheard');
    setTimeout(() => process.exit(7), 100);
  });
`;

test('the program goes on when nobody reads its output any more', async () => {
  const program = spawn(process.execPath, ['--input-type=module', '--eval', PROGRAM]);
  await once(program.stdout, 'data');
  program.stdout.destroy();
  program.stdin.write('go on');
  assert.deepEqual(await once(program, 'exit'), [7, null]);
});

for (const [address, printed] of [
  ['https://ann:secret@example.com/files/123456/edit?token=1#top', 'https://example.com/files/:id/edit'],
  ['https://example.com/12345/a123456/123456', 'https://example.com/12345/a123456/:id'],
  ['sales?token=1', 'sales'],
  [null, ''],
] as const) {
  test(`${address} is printed as "${printed}"`, () => assert.equal(redactUrl(address), printed));
}
