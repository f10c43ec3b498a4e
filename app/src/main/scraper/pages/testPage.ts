import { runInNewContext } from 'node:vm';

import type { ScriptAnswer } from '../../../platform/types.ts';
import type { ScrapePage } from './scrapeWindow.ts';

/** The answers to as many requests for different things. */
export function toAnswers(statuses: readonly (number | null)[]): ScriptAnswer[] {
  return statuses.map((status, index) => ({ asked: `/${'a'.repeat(index + 1)}`, canAsk: false, status, size: 0 }));
}

export interface TestPage extends ScrapePage {
  /** The addresses that were loaded, oldest first. */
  loads: URL[];
}

/**
 * A page of a site without a browser: the readers' own scripts run on the globals that the address gives. For functions
 * that need a document, `answers` has their values by name. The script tells what they were called with.
 */
export function createTestPage(
  getGlobals: (url: URL) => object, answers: Record<string, (script: string) => unknown> = {},
): TestPage {
  const loads: URL[] = [];
  let globals = {};
  const page: Partial<TestPage> = {
    loads,
    load: async url => {
      loads.push(new URL(url));
      globals = getGlobals(loads.at(-1)!);
    },
    getUrl: () => loads.at(-1)?.href ?? '',
    isLoading: () => false,
    getAnswers: async () => [],
    stopLoading: async () => {},
    runScript: async script => {
      const answer = Object.keys(answers).find(name => new RegExp(`\\((async )?function ${name}\\(`).test(script));
      if (answer) return answers[answer]!(script) as never;
      const value = await runInNewContext(script, {
        location: loads.at(-1), performance: { timeOrigin: Date.now(), getEntriesByType: () => [] }, ...globals,
      });
      // A copy as plain data, as it comes from a real page.
      return JSON.parse(JSON.stringify(value));
    },
  };
  return page as TestPage;
}
