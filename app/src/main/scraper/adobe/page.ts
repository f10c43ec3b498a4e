import { addresses } from '../../addresses.ts';
import type { BalanceValue, RawAssetRecord, RawEarningsTransaction } from '../../database/records.ts';
import { lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import type { AgencySite } from '../pages/site.ts';

export const site: AgencySite = { id: 'adobe', name: 'Adobe Stock', origin: addresses.agencies.adobe.contributor };

/** The application state that every page of the site carries: what the readers take of it. */
export interface PageState {
  /** Whether the site has sent it with the page. The page's scripts can begin with what they have kept since the last visit. */
  isSent: boolean;
  content?: RawAssetRecord[] | null;
  contentMeta?: { contentTotal?: unknown; contentPages?: unknown } | null;
  view?: { pagination?: { page?: unknown; pages?: unknown; total?: unknown; status?: unknown } | null } | null;
  /** The dates that the page really shows. */
  insights?: { statistics?: { dateStart?: string; dateEnd?: string } | null } | null;
  sales?: {
    history?: RawEarningsTransaction[] | null;
    earnings?: { available?: BalanceValue | false | null } | null;
  } | null;
}

/** Null while the page has no state. What is blank there can still be to come: some pages ask for their content by themselves. */
export function findInState<Found>(window: ScrapePage, pick: (state: PageState) => Found): Promise<Found | null> {
  return lookInPage(window, pickFromState<Found>, pick) as Promise<Found | null>;
}

/** Runs in the page. The state stands there as a record or as its text, which is encoded on some pages. */
function pickFromState<Found>(_page: PageTools, pick: (state: PageState) => Found): Found | null {
  const context = (globalThis as { __react_context__?: unknown }).__react_context__;
  const parse = (decode: (text: string) => string) => {
    try {
      return JSON.parse(decode(context as string));
    } catch {
      return null;
    }
  };
  const isSent = typeof context === 'string';
  const { reduxState } = (isSent ? parse(decodeURIComponent) ?? parse(String) : context) ?? {};
  return reduxState ? pick({ ...reduxState, isSent }) : null;
}
