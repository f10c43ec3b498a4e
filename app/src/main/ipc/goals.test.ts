import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { answerRequest } from '../../platform/messages.ts';
import { setPagesFolder } from '../../platform/ownPages.ts';
import type { MessageSender } from '../../platform/types.ts';
import { pagesFolder, shellPage } from '../common/paths.ts';
import type { Services } from '../services/index.ts';
import { registerGoalHandlers } from './goals.ts';

test('goals are read by every page and changed by none but that of the main window', async () => {
  setPagesFolder(pagesFolder);
  registerGoalHandlers({ goals: { dashboardGoals: async () => [] } } as unknown as Services);
  const sender = { frame: { isMain: true, url: String(pathToFileURL(shellPage)) } } as MessageSender;
  assert.deepEqual(await answerRequest(sender, 'goals:get-dashboard', []), []);
  for (const [request, action] of [
    ['goals:create', 'create goal'],
    ['goals:update', 'update goal'],
    ['goals:delete', 'delete goal'],
    ['goals:set-dashboard-visible', 'change goal dashboard visibility'],
  ] as const) {
    await assert.rejects(answerRequest(sender, request, [1, true]), { message: `Invalid sender for ${action}.` });
  }
});
