/** 0 for what is no number. */
export function numberValue(value: unknown): number {
  const number = Number(value);
  return Number.isFinite(number) ? number : 0;
}

/** To so many decimals, halves up. */
export function round(value: number, digits = 2): number {
  return Math.round(value * 10 ** digits) / 10 ** digits;
}

/** 0 for an empty list. Changes the order of the values. */
export function median(values: Float64Array): number {
  const middle = values.length >> 1;
  if (values.length === 0) return 0;
  const upper = selectPlace(values, middle);
  if (values.length % 2 === 1) return upper;
  let lower = values[0]!;
  for (let place = 1; place < middle; place += 1) lower = Math.max(lower, values[place]!);
  return (lower + upper) / 2;
}

/**
 * The value that would stand at this place if all were sorted, which takes ten times as long. Afterwards it stands there,
 * and no value before it is higher.
 */
function selectPlace(values: Float64Array, place: number): number {
  let [from, to] = [0, values.length - 1];
  while (from < to) {
    const pivot = values[place]!;
    let [low, high] = [from, to];
    while (low <= high) {
      while (values[low]! < pivot) low += 1;
      while (values[high]! > pivot) high -= 1;
      if (low > high) break;
      [values[low], values[high]] = [values[high]!, values[low]!];
      low += 1;
      high -= 1;
    }
    if (high < place) from = low;
    if (low > place) to = high;
  }
  return values[place]!;
}
