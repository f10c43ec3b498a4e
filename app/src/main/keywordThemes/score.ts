import { round } from '../common/numbers.ts';

/** How evenly so many files spread over themes of these sizes, and over how many. */
export function scoreSpread(sizes: readonly number[], total: number) {
  const classified = sizes.reduce((sum, size) => sum + size, 0);
  const shares = sizes.map(size => size / (classified || 1));
  const coverage = classified / total;
  const effective = sizes.length === 0 ? 0 : 1 / shares.reduce((sum, share) => sum + share ** 2, 0);
  const entropy = sizes.length < 2 ? 0
    : -shares.reduce((sum, share) => sum + share * Math.log(share), 0) / Math.log(sizes.length);
  const expected = Math.max(4, Math.min(24, Math.sqrt(total) / 5));
  const breadth = Math.min(1, effective / expected);
  return {
    score: round(100 * (0.55 * entropy + 0.45 * breadth) * (0.85 + 0.15 * coverage), 0),
    effectiveThemes: round(effective, 1),
    classifiedAssets: classified,
    coverage: round(coverage * 100, 1),
  };
}
