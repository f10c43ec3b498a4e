const SystemDate = Date;
let aheadMs = 0;

/** Puts this process's clock, from which it takes the day, to another time. It goes on from there. */
export function setSystemTime(time: number): void {
  aheadMs = time - SystemDate.now();
  globalThis.Date = ShiftedDate;
}

const getTime = (): number => SystemDate.now() + aheadMs;

/** Who has kept the function `now` gets the other time, too. */
const ShiftedDate = new Proxy(SystemDate, {
  construct: (target, values, caller) => Reflect.construct(target, values.length > 0 ? values : [getTime()], caller),
  get: (target, key) => (key === 'now' ? getTime : Reflect.get(target, key)),
});
