import { numberValue } from '../../common/numbers.ts';

export function rounded(value: unknown, digits = 2): number {
  const factor = 10 ** digits;
  return Math.round((numberValue(value) + Number.EPSILON) * factor) / factor;
}

/** Whether a value that was known before has now reached the threshold. */
export function crossed(previous: number | undefined, current: number, threshold: number): boolean {
  return previous !== undefined && previous < threshold && current >= threshold;
}
