import { announce } from './events.ts';

const LOOK_EVERY_MS = 60_000;

/** Looks at the clock now and then: timers stand still while the computer sleeps, and its time zone may change. */
export function watchLocalDay(): void {
  let day = new Date().toDateString();
  const look = () => {
    const today = new Date().toDateString();
    if (today === day) return;
    day = today;
    announce('app:day-changed', null);
  };
  setInterval(look, LOOK_EVERY_MS);
  window.addEventListener('focus', look);
}
