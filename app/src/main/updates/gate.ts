import { application } from '../../platform/index.ts';
import type { AppWindow } from '../../platform/types.ts';
import type { UpdateCheckStatus, UpdateRequests, UpdateWindowSnapshot } from '../../shared/updates.ts';
import { handleRequest, push } from '../common/channel.ts';
import { createUpdateWindow } from '../windows/index.ts';
import { requireUpdatePage } from '../windows/senderRules.ts';
import type { UpdateService } from './service.ts';

interface UpdateGateOptions {
  service: UpdateService;
  /** The texts of the update window, in the language that the user has chosen by now. */
  getStrings(): UpdateWindowSnapshot['strings'];
}

/** Owns the update window, and holds the start of the application back while an offer is open. */
export function createUpdateGate({ service, getStrings }: UpdateGateOptions) {
  let updateWindow: AppWindow | null = null;
  /** Set for good when the start needs an update. */
  let blocking = false;

  answer('update:state', takeSnapshot);
  answer('update:download', () => service.startDownload().then(takeSnapshot));
  answer('update:install', () => service.install().then(takeSnapshot));
  answer('update:later', async () => {
    if (blocking) return false;
    await updateWindow?.close();
    return true;
  });
  answer('update:quit', () => application.quit());
  service.onChange(() => {
    if (updateWindow) push(updateWindow, 'update:changed', takeSnapshot());
  });

  /** The check of every start. Resolves when the start can go on, or at once when it is blocked. */
  async function run(): Promise<{ blocked: boolean }> {
    const { status } = await service.check();
    if (!isOffer(status)) return { blocked: false };
    blocking = status === 'required';
    const window = openWindow();
    if (!blocking) await new Promise<void>(resolve => window.on('closed', resolve));
    return { blocked: blocking };
  }

  /** A check that the user asks for. It never blocks: a required update is enforced at the next start. */
  async function openIfAvailable(): Promise<UpdateCheckStatus> {
    const result = await service.check();
    if (isOffer(result.status)) openWindow();
    return result;
  }

  /** False: the window is not open. */
  function focus(): boolean {
    if (!updateWindow) return false;
    bringForward(updateWindow);
    return true;
  }

  function openWindow(): AppWindow {
    if (updateWindow) {
      bringForward(updateWindow);
      return updateWindow;
    }
    const window = createUpdateWindow();
    updateWindow = window;
    window.on('closed', () => {
      updateWindow = null;
      if (blocking) void application.quit();
    });
    return window;
  }

  function takeSnapshot(): UpdateWindowSnapshot {
    return { ...service.getState(), blocking, strings: getStrings() };
  }

  return { run, openIfAvailable, focus };
}

function answer<Name extends keyof UpdateRequests>(
  channel: Name, work: () => ReturnType<UpdateRequests[Name]> | Promise<ReturnType<UpdateRequests[Name]>>,
): void {
  handleRequest(channel, event => {
    requireUpdatePage(event);
    return work();
  });
}

function isOffer(status: UpdateCheckStatus['status']): boolean {
  return status === 'required' || status === 'available';
}

function bringForward(window: AppWindow): void {
  // It may close meanwhile.
  window.show().then(() => window.focus()).catch(() => {});
}
