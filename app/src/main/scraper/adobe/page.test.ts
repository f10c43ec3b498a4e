import assert from 'node:assert/strict';
import { test } from 'node:test';

import { findInState } from './page.ts';
import { createTestPage } from './testPage.ts';

const state = { reduxState: { content: ['100 % wool'] } };
for (const [form, context, expected] of [
  ['a record', state, ['100 % wool']],
  ['encoded text', encodeURIComponent(JSON.stringify(state)), ['100 % wool']],
  ['text that is decoded already', JSON.stringify(state), ['100 % wool']],
  ['nothing', undefined, null],
  ['something else', '<html>', null],
  ['a record without the state', {}, null],
] as const) {
  test(`the state of a page that carries ${form}`, async () => {
    const page = createTestPage(() => context);
    await page.load('https://contributor.example/uploads');
    assert.deepEqual(await findInState(page, ({ content }) => content), expected);
  });
}
