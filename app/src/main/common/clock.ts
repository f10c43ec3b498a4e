import { setTimeout as sleep } from 'node:timers/promises';

/** Time and chance, as the readers use them. A test brings its own. */
export interface Clock {
  now(): number;
  sleep(ms: number): Promise<void>;
  random(): number;
}

export const systemClock: Clock = { now: Date.now, sleep: async ms => { await sleep(ms); }, random: Math.random };
