import { UpdateError } from './updateError.ts';

interface Version {
  /** Major, minor and patch. */
  numbers: number[];
  /** Pre-release identifiers; a release has none. */
  pre: string[];
}

const VERSION = /^(\d+)\.(\d+)\.(\d+)(?:-([A-Za-z0-9.-]+))?(?:\+[A-Za-z0-9.-]+)?$/;
const DIGITS = /^\d+$/;

export function parseVersion(value: unknown): Version {
  const match = VERSION.exec(String(value ?? '').trim());
  if (!match) throw new UpdateError('invalid-version', `Invalid version: ${value}`);
  const [, major, minor, patch, pre] = match;
  return { numbers: [major, minor, patch].map(Number), pre: pre?.split('.') ?? [] };
}

/** By the precedence of Semantic Versioning: -1 when the left version is the lower one, 0 when they are equal, else 1. */
export function compareVersions(left: unknown, right: unknown): number {
  const a = parseVersion(left);
  const b = parseVersion(right);
  const differences = a.numbers.map((number, index) => number - b.numbers[index]!);
  return Math.sign(differences.find(difference => difference !== 0) ?? comparePreReleases(a.pre, b.pre));
}

function comparePreReleases(a: string[], b: string[]): number {
  // A release is higher than every pre-release of its numbers.
  if (a.length === 0 || b.length === 0) return b.length - a.length;
  for (let index = 0; index < Math.min(a.length, b.length); index += 1) {
    const order = compareIdentifiers(a[index]!, b[index]!);
    if (order !== 0) return order;
  }
  return a.length - b.length;
}

function compareIdentifiers(a: string, b: string): number {
  if (a === b) return 0;
  const isNumber = DIGITS.test(a);
  if (isNumber !== DIGITS.test(b)) return isNumber ? -1 : 1;
  if (isNumber) return Number(a) - Number(b);
  return a < b ? -1 : 1;
}
