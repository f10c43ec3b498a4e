import type { UpdateService } from './service.ts';

const DAILY_MS = 24 * 60 * 60 * 1000;

/** Looks for a new version once a day while the application runs, and tells of each version once. */
export function createDailyCheck(service: Pick<UpdateService, 'check' | 'getState'>) {
  let isStarted = false;
  let lastAnnounced = '';

  return function startDailyCheck(onAvailable: (version: string) => void): void {
    if (isStarted) return;
    isStarted = true;
    setInterval(async () => {
      const { status } = await service.check().catch(() => ({ status: 'unavailable' }));
      const { latest } = service.getState();
      if ((status !== 'required' && status !== 'available') || latest === lastAnnounced) return;
      lastAnnounced = latest;
      onAvailable(latest);
    }, DAILY_MS).unref();
  };
}
