import type { ScriptAnswer } from '../../../platform/types.ts';
import { addresses } from '../../addresses.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import type { AgencySite } from '../pages/site.ts';
import type { ContentStatusData } from './submissionStatus.ts';

export const site: AgencySite = {
  id: 'shutterstock', name: 'Shutterstock', origin: addresses.agencies.shutterstock.contributor,
};

export const DASHBOARD_PATH = '/en/dashboard';

/** The state that every page of the site carries: what the readers take of it. */
export interface PageState {
  /** All sales and earnings since the account was opened. */
  lifetimeEarnings?: { count?: unknown; total?: unknown } | null;
  contentStatusData?: ContentStatusData | null;
  data?: { data?: RawAssetRecord[]; totalCount?: unknown } | null;
  page?: unknown;
  sortOrder?: unknown;
  dehydratedState?: { queries?: { state?: { data?: { details?: { account?: { createTime?: unknown } } } } }[] } | null;
}

/** How the site has answered what its page has asked: "open" when it has not, "mixed" when only in part. */
type Answer = 'good' | 'mixed' | 'refused' | 'open';

/** Leaves out what the page had asked `before`. When it was loaded anew since then, it has asked for other things. */
export async function listNewAnswers(scrapeWindow: ScrapePage, before: readonly ScriptAnswer[]): Promise<ScriptAnswer[]> {
  return (await scrapeWindow.getAnswers()).filter(({ asked, canAsk }, index) => !canAsk && asked !== before[index]?.asked);
}

export function isGood({ status }: ScriptAnswer): boolean {
  return status !== null && status > 0 && status < 400;
}

export function judgeAnswers(answers: readonly ScriptAnswer[]): Answer {
  if (answers.every(isGood)) return 'good';
  if (answers.some(isGood)) return 'mixed';
  return answers.some(({ status }) => status !== null) ? 'refused' : 'open';
}

export async function getAnswer(scrapeWindow: ScrapePage, before: readonly ScriptAnswer[]): Promise<Answer> {
  return judgeAnswers(await listNewAnswers(scrapeWindow, before));
}

/** What `pick`, which runs in the page, takes of the state; null while the page has none. */
export function findInState<Found>(window: ScrapePage, pick: (state: PageState) => Found): Promise<Found | null> {
  return lookInPage(window, pickFromState<Found>, pick) as Promise<Found | null>;
}

/** Runs in the page. */
function pickFromState<Found>(_page: PageTools, pick: (state: PageState) => Found): Found | null {
  try {
    const { props } = JSON.parse(document.getElementById('__NEXT_DATA__')!.textContent!);
    // What a page has asked for beforehand can stand beside its own state.
    return pick({ dehydratedState: props.dehydratedState, ...props.pageProps });
  } catch {
    return null;
  }
}
