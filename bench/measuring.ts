/** Milliseconds that the work takes, waits included. */
export async function time(work: () => unknown): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

export function median(values: number[]): number {
  return findQuantile(values, 0.5);
}

/** The value below which this part of all values lies. */
export function findQuantile(values: number[], part: number): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length * part)]!;
}

/** Measures how long timers had to wait, as a page's request would. */
export function watchSilence(): { end(): number } {
  let longest = 0;
  let last = performance.now();
  const look = (): void => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  };
  const timer = setInterval(look, 1);
  return {
    end() {
      clearInterval(timer);
      look();
      return longest;
    },
  };
}

/** A ratio that misses its target ends the run with an error. Milliseconds depend on the computer and have none. */
export function checkRatio(name: string, ratio: number, target: number): void {
  if (ratio <= target) return;
  console.error(`${name}: ${ratio.toFixed(2)} is more than the target of ${target}.`);
  process.exitCode = 1;
}

/** The first column holds names, the others numbers. */
export function printTable(lines: string[][]): void {
  const widths = lines[0]!.map((_, column) => Math.max(...lines.map(line => line[column]!.length)));
  for (const line of lines) {
    const cells = line.map((cell, column) => column === 0 ? cell.padEnd(widths[0]!) : cell.padStart(widths[column]!));
    console.log(cells.join('  '));
  }
}
