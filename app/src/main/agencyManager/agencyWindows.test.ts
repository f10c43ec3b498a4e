import assert from 'node:assert/strict';
import { test } from 'node:test';

import { getAgency } from '../agencies/agencies.ts';
import { isAuthenticatedPage, toStandardUserAgent } from './agencyWindows.ts';

for (const [agencyId, signedIn, signedOut] of [
  ['adobe', ['https://contributor.stock.adobe.com/any/path'], ['https://stock.adobe.com/', '']],
  [
    'pond5',
    ['https://www.pond5.com/es/my-recent-sales?page=2', 'https://www.pond5.com/my-recent-sales/'],
    ['https://www.pond5.com/my-recent-sales/x', 'https://pond5.com/my-recent-sales'],
  ],
  ['getty', ['https://esp.gettyimages.com/#top'], ['https://esp.gettyimages.com/sign-in', 'esp.gettyimages.com/']],
] as const) {
  test(`${agencyId} tells a signed-in page by its address`, () => {
    for (const address of signedIn) assert.equal(isAuthenticatedPage(getAgency(agencyId), address), true, address);
    for (const address of signedOut) assert.equal(isAuthenticatedPage(getAgency(agencyId), address), false, address);
  });
}

test('the standard user agent names only the browser', () => {
  const browser = 'Mozilla/5.0 (X11; Linux x86_64) Chrome/156.0.0.0 Safari/537.36';
  assert.equal(toStandardUserAgent(browser.replace(' Safari', ' Pallorin/1.2.3 Safari')), browser);
});
