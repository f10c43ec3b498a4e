import type { Clock } from './clock.ts';

/** A clock that stands still until something sleeps, and notes the pauses. */
export function createTestClock(start = Date.parse('2026-03-05T10:00Z')): Clock & { pauses: number[] } {
  const pauses: number[] = [];
  let time = start;
  return {
    pauses,
    now: () => time,
    sleep: async ms => {
      pauses.push(ms);
      time += ms;
    },
    random: () => 0,
  };
}
