import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createContext, runInContext } from 'node:vm';

import { connectBridge } from './messages.ts';
import { getPagesAddress, setPagesFolder } from './ownPages.ts';
import { BINDING } from './pagePort.ts';
import type { Target } from './targets.ts';
import type { AppWindow } from './types.ts';

type Listener = (params: object) => void;

test('a document that was loaded before the bridge script was there gets it with the first message', async () => {
  setPagesFolder(import.meta.dirname);
  const listeners = new Map<string, Listener>();
  const received: unknown[] = [];
  const document: Record<string, unknown> = { received, location: { href: `${getPagesAddress()}startup.html` } };
  document.window = { top: null };
  (document.window as { top: unknown }).top = document.window;
  document[BINDING] = (payload: string) => {
    listeners.get('Runtime.bindingCalled')!({ name: BINDING, payload, executionContextId: 1 });
  };
  createContext(document);
  const page = {
    on: (event: string, listener: Listener) => listeners.set(event, listener),
    send: async (method: string, { expression = '' } = {}) => {
      if (method === 'Runtime.evaluate') runInContext(expression, document);
    },
  };

  const target = { id: 'main', url: '', page } as unknown as Target;
  const port = await connectBridge(target, {} as AppWindow, "port.subscribe('step', name => received.push(name));");
  listeners.get('Runtime.executionContextCreated')!({ context: { id: 1, auxData: { frameId: 'main', isDefault: true } } });
  for (const step of ['Sales', 'Goals']) port.push('step', [step]);
  assert.deepEqual(received, ['Sales', 'Goals']);
});
