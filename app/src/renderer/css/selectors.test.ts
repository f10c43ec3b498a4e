import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { transformSync } from 'esbuild';

const folder = import.meta.dirname;

/**
 * The selectors that make the browser look at many elements after each change: those with `:has()` on any element or on the
 * whole page, and those that after a `:has()` go on to elements of any kind.
 */
function findCostly(styles: string): string[] {
  // For older browsers, nested rules are written out in full.
  const { code } = transformSync(styles, { loader: 'css', target: 'chrome105' });
  const selectors = [...code.replace(/\/\*.*?\*\//gs, '').matchAll(/([^{};]+)\{/g)].map(([, selector]) => selector!.trim());
  return selectors.filter(selector => (
    /(^|[\s>+~,]|\*|\bbody|\bhtml|:root)(:(is|not|where)\()*:has\(/.test(selector)
    || dropArguments(selector).split(',').some(one => /:has.*[\s>+~](\*|:(not|(first|last|only|nth)[\w-]+))+$/s.test(one.trim()))));
}

/** The selector without what stands in brackets, except for `:has`. */
function dropArguments(selector: string): string {
  const shorter = selector.replace(/\(([^()]*)\)/g, (_, content: string) => (content.includes(':has') ? ':has' : ''));
  return shorter === selector ? selector : dropArguments(shorter);
}

test('no rule makes each change of a page restyle all of it', () => {
  for (const [styles, isCostly] of [
    ['a:has(b) > *, i {}', true], ['a:has(b) :nth-child(4n + 1) {}', true], ['a:not(:has(b)) > :not(i) {}', true],
    ['body:has(b) i {}', true], [':where(:has(> b)) {}', true], ['a > :has(b) {}', true],
    ['@media print { a:has(b) { c > :first-child { top: 0 } } }', true],
    ['a:has(> :nth-child(4)) {}', false], ['a:has(b) > i:first-child {}', false], ['a:has(b) :is(i, b) {}', false],
  ] as const) {
    assert.equal(findCostly(styles.replace('{}', '{ top: 0 }')).length, isCostly ? 1 : 0, styles);
  }
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter(file => file.endsWith('.css'));
  assert.deepEqual(files.flatMap(file => findCostly(readFileSync(join(folder, file), 'utf8'))), []);
});
