import { isLeftPage } from '../../../platform/errors.ts';
import { readCount } from '../../common/amounts.ts';
import { createPageTools, type PageTools } from './pageTools.ts';
import type { ScrapePage } from './scrapeWindow.ts';

/**
 * A function that runs in the page. It travels as text: it may use the page, its tools and its arguments, and nothing
 * else from around it. Arguments are plain data, among which regular expressions and functions of the same kind may be;
 * the value is plain data, or a promise of it.
 */
export type PageFunction<Args extends unknown[], Value> = (page: PageTools, ...args: Args) => Value;

/** Runs the function in the page. */
export async function inPage<Args extends unknown[], Value>(
  window: ScrapePage, run: PageFunction<Args, Value>, ...args: Args
): Promise<Awaited<Value>> {
  return window.runScript<Awaited<Value>>(toPageScript(run, ...args));
}

/** As `inPage`, but null when the page made way for the next one meanwhile. */
export async function lookInPage<Args extends unknown[], Value>(
  window: ScrapePage, run: PageFunction<Args, Value>, ...args: Args
): Promise<Awaited<Value> | null> {
  return inPage(window, run, ...args).catch((error: unknown) => {
    if (isLeftPage(error)) return null;
    throw error;
  });
}

/** The text that runs the function in a page. */
export function toPageScript<Args extends unknown[]>(run: PageFunction<Args, unknown>, ...args: Args): string {
  return `(() => {
    'use strict';
    const page = (${createPageTools})(${readCount});
    return (${run})(${['page', ...args.map(toSource)].join(', ')});
  })()`;
}

/** Runs in the page. */
export function hasElement(_page: PageTools, selector: string): boolean {
  return document.querySelector(selector) !== null;
}

function toSource(value: unknown): string {
  if (typeof value === 'function' || value instanceof RegExp) return `(${value})`;
  if (Array.isArray(value)) return `[${value.map(toSource).join(', ')}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'undefined';
  return `{ ${Object.entries(value).map(([key, inner]) => `${JSON.stringify(key)}: ${toSource(inner)}`).join(', ')} }`;
}
