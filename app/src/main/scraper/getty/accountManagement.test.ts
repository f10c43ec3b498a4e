import assert from 'node:assert/strict';
import { test } from 'node:test';

import { createTestClock } from '../../common/testClock.ts';
import { createTestPage, toAnswers } from '../pages/testPage.ts';
import { waitForSite } from './accountManagement.ts';
import { accountSite, contributorSite } from './sites.ts';

test('no page on the way to the account is left before a slow site has let it lead on', async () => {
  const way = [`${accountSite.origin}/Account`, `${contributorSite.origin}/`, `${accountSite.origin}/sso`, `${accountSite.origin}/Account`];
  const clock = createTestClock(0);
  const getPlace = (): number => Math.min(Math.floor(clock.now() / 12_000), way.length - 1);
  const page = createTestPage(() => ({}));
  page.getUrl = () => way[getPlace()]!;
  page.getAnswers = async () => toAnswers(getPlace() < way.length - 1 ? [null] : []);
  assert.equal(await waitForSite(page, accountSite, clock), true);
  assert.equal(getPlace(), way.length - 1);
});
