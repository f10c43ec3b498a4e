/** The next value of the row that the factors begin: 1, 2 and 5 give 1, 2, 5, 10, 20, 50 and so on. */
export function roundUp(value: number, factors: readonly number[]): number {
  const magnitude = 10 ** Math.floor(Math.log10(value));
  const factor = factors.find(step => value / magnitude <= step) ?? 10;
  return factor * magnitude;
}

/**
 * Where an axis ends so that it holds the value and all of its grid lines have round values: 185 gives 200, 401 gives 600.
 * An axis of counts has whole ones.
 */
export function niceAxisMaximum(value: number, intervalCount = 4, isCount = false): number {
  const maximum = Math.max(value || 0, 0);
  const step = roundUp(maximum / intervalCount, [1, 1.5, 2, 2.5, 3, 4, 5, 6, 8]);
  if (isCount) return Math.max(Math.ceil(step), 1) * intervalCount;
  return maximum === 0 ? 1 : step * intervalCount;
}

/** Which columns get a label: every so many, so that there are hardly more than `most`, and always the last. */
export function chooseLabels(count: number, most: number): number[] {
  const every = Math.max(Math.ceil(count / most), 1);
  return Array.from({ length: count }, (_, index) => index).filter(index => index % every === 0 || index === count - 1);
}

/** The columns with a label, at most eleven. The last but one goes when it would stand too near to the last. */
export function axisLabelIndexes(count: number): number[] {
  const indexes = chooseLabels(count, 10);
  const [last, before] = [indexes.at(-1)!, indexes.at(-2)!];
  if (last - before < 0.75 * indexes[1]!) indexes.splice(-2, 1);
  return indexes;
}

/** The values of evenly spread grid lines, from the top. */
export function spreadValues(maximum: number, intervals = 4): number[] {
  return Array.from({ length: intervals + 1 }, (_, index) => maximum * (1 - index / intervals));
}
