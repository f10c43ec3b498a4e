/** 0 for what is no number. */
export function number(value: unknown): number {
  const converted = Number(value);
  return Number.isFinite(converted) ? converted : 0;
}

export function rounded(value: unknown, digits = 2): number {
  const factor = 10 ** digits;
  return Math.round((number(value) + Number.EPSILON) * factor) / factor;
}

/** Whether a value that was known before has now reached the threshold. */
export function crossed(previous: number | undefined, current: number, threshold: number): boolean {
  return previous !== undefined && previous < threshold && current >= threshold;
}
