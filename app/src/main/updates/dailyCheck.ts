import { DAY_MS } from '../../shared/calendar.ts';
import type { UpdateCheckStatus } from '../../shared/updates.ts';
import type { UpdateService } from './service.ts';

const RETRY_MS = 60 * 60 * 1000;
const LOOK_EVERY_MS = 60_000;

/** Looks for a new version once a day while the application runs, and tells of each version once. */
export function createDailyCheck(service: Pick<UpdateService, 'check' | 'getState'>) {
  let isStarted = false;
  let lastAnnounced = '';
  let lastCheckAt: number;
  let pause = DAY_MS;

  /** By the clock: timers stand still while the computer sleeps. */
  function isDue(): boolean {
    // Also when the last check lies in the future: the clock may have been wrong then.
    return Math.abs(Date.now() - lastCheckAt) >= pause;
  }

  return function startDailyCheck(onAvailable: (version: string) => void): void {
    if (isStarted) return;
    isStarted = true;
    lastCheckAt = Date.now();
    setInterval(async () => {
      if (!isDue()) return;
      lastCheckAt = Date.now();
      const { status, isOffline }: UpdateCheckStatus = await service.check().catch(() => ({ status: 'unavailable' }));
      // A computer that has just woken up may still be without a network.
      pause = isOffline ? RETRY_MS : DAY_MS;
      const { latest } = service.getState();
      if ((status !== 'required' && status !== 'available') || latest === lastAnnounced) return;
      lastAnnounced = latest;
      onAvailable(latest);
    }, LOOK_EVERY_MS).unref();
  };
}
