import assert from 'node:assert/strict';
import { test } from 'node:test';

import { answerRequest } from '../../platform/messages.ts';
import type { AppWindow, MessageSender } from '../../platform/types.ts';
import type { Services } from '../services/index.ts';
import { registerDesktopWidgetHandlers } from './desktopWidget.ts';

test('the widget reads its own data and can only hide itself; other windows can do neither', async () => {
  const widget = { window: {} as AppWindow, frame: { isMain: true, url: '' } };
  const welcome = { ...widget, window: {} as AppWindow };
  const desktopWidget = {
    isWidgetSender: (event: MessageSender) => event === widget,
    getTheme: () => 'dark',
    setVisible: (visible: boolean) => ({ visible }),
  };
  registerDesktopWidgetHandlers({ desktopWidget } as unknown as Services);

  assert.equal(await answerRequest(widget, 'desktop-widget:get-theme', []), 'dark');
  assert.deepEqual(await answerRequest(widget, 'desktop-widget:set-visible', [false]), { visible: false });
  for (const [sender, channel, args, message] of [
    [widget, 'set-visible', [true], 'Invalid desktop widget sender'],
    [widget, 'set-visible', ['no'], 'Widget visibility must be a boolean.'],
    [welcome, 'set-visible', [false], 'Invalid desktop widget sender'],
    [welcome, 'get-data', [], 'Invalid desktop widget sender'],
    [welcome, 'get-theme', [], 'Invalid desktop widget sender'],
    [welcome, 'get-translations', [], 'Invalid desktop widget sender'],
  ] as const) {
    await assert.rejects(answerRequest(sender, `desktop-widget:${channel}`, [...args]), { message });
  }
});
