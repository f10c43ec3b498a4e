import { LONGEST_PAGE_ERROR } from '../../platform/errors.ts';
import { error as logError } from '../../platform/logger.ts';
import type { AgencyId } from '../../shared/agencies.ts';
import type { ScrapeWindow } from '../scraper/pages/scrapeWindow.ts';

/** `__veltraneScriptError` and `__veltraneScriptResult` are keys that no site's own value has. */
interface ScriptFailure {
  __veltraneScriptError: true;
  name: string;
  message: string;
  stack: string;
}

type ScriptOutcome = { __veltraneScriptResult: true; value: unknown } | ScriptFailure;

/** The same window, but a script that fails in the page says where, in the page and in the reader that ran it. */
export function guardScripts(window: ScrapeWindow, agencyId: AgencyId): ScrapeWindow {
  async function runScript<T>(script: string, userGesture?: boolean): Promise<T> {
    const callSite = findCallSite(runScript);
    const running = window.runScript<ScriptOutcome>(guard(script), userGesture);
    const outcome = await running.catch((error: unknown) => {
      logError(`[${agencyId}] Could not execute scraper script at:\n${callSite}`, error);
      throw error;
    });
    if ('__veltraneScriptResult' in outcome) return outcome.value as T;
    logError(
      `[${agencyId}] Browser-side scraper script failed: ${outcome.name}: ${outcome.message}`
      + `\n${outcome.stack || '(no browser stack)'}\nCalled from:\n${callSite}`,
    );
    throw toError(outcome, callSite);
  }

  return { ...window, runScript };
}

/** The script stands inline: the sites' content policies forbid a page to evaluate text. */
function guard(script: string): string {
  return `(async () => {
    try {
      return { __veltraneScriptResult: true, value: await (${script}
      ) };
    } catch (error) {
      return {
        __veltraneScriptError: true,
        name: String(error?.name || 'Error'),
        message: String(error?.message ?? error).slice(0, ${LONGEST_PAGE_ERROR.message}),
        stack: String(error?.stack ?? '').slice(0, ${LONGEST_PAGE_ERROR.stack}),
      };
    }
  })()`;
}

function toError({ name, message, stack }: ScriptFailure, scraperCallSite: string): Error {
  const error = Object.assign(new Error(message), { name, browserStack: stack, scraperCallSite });
  error.stack = [
    error.stack, 'Browser-side stack:', stack || '(not provided)', 'Scraper call site:', scraperCallSite,
  ].join('\n');
  return error;
}

function findCallSite(callee: (...args: never[]) => unknown): string {
  const trace = { stack: '' };
  Error.captureStackTrace(trace, callee);
  return trace.stack.split('\n').slice(1, 4).join('\n') || 'Unknown scraper call site';
}
