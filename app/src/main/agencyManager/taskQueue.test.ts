import assert from 'node:assert/strict';
import { test } from 'node:test';

import { getAgencyTaskState, runAgencyTask } from './taskQueue.ts';

test('tasks of one agency run one after another, those of others beside them', async () => {
  const events: string[] = [];
  let endRefresh = (): void => {};
  const refreshing = new Promise<void>(resolve => { endRefresh = resolve; });
  const refresh = runAgencyTask('adobe', 'earnings', async () => {
    events.push('refresh starts');
    await refreshing;
    events.push('refresh ends');
    throw new Error('site is down');
  });
  const second = runAgencyTask('adobe', 'rank-tracking', async () => {
    events.push('search of the same agency');
    assert.deepEqual(getAgencyTaskState(), { adobe: { kind: 'rank-tracking' } });
    return 3;
  });
  assert.deepEqual(getAgencyTaskState(), { adobe: { kind: 'earnings' } });
  await runAgencyTask('pond5', 'rank-tracking', async () => events.push('search of another agency'));
  endRefresh();

  await assert.rejects(refresh, { message: 'site is down' });
  assert.equal(await second, 3);
  assert.deepEqual(events, ['refresh starts', 'search of another agency', 'refresh ends', 'search of the same agency']);
  assert.deepEqual(getAgencyTaskState(), {});
});
