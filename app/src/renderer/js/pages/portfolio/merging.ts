import { KEYWORD_FIELDS } from '../../../../shared/keywords.ts';
import type { PortfolioAgencyListing } from '../../../../shared/portfolio.ts';
import { NO_VALUE } from '../../texts/formats.ts';
import { tr } from './texts.ts';

type Listings = readonly PortfolioAgencyListing[];
type Value = string | number | null;

/** What the agencies say, each thing once and as the first of them writes it; null when none says anything. */
export function mergedValues(listings: Listings, read: (listing: PortfolioAgencyListing) => Value): string | null {
  const kept = keepFirst(listings.map(read).filter(value => value !== null).map(String)
    .filter(text => text !== '' && text !== NO_VALUE));
  return kept.join(' · ') || null;
}

/** "Mixed" where agencies say different things. */
export function mergedBoolean(
  listings: Listings, read: (listing: PortfolioAgencyListing) => number | null,
): string | null {
  const answers = new Set(listings.map(read).filter(flag => flag !== null).map(flag => flag === 1));
  if (answers.size === 0) return null;
  return tr(answers.size === 2 ? 'mixed' : answers.has(true) ? 'yes' : 'no');
}

/** Lists come as their agencies gave them, some with a record for each keyword. */
export function mergeKeywords(listings: Listings): string[] {
  const keywords = listings.flatMap(({ keywords: stored }): unknown[] => (
    Array.isArray(stored) ? stored : String(stored ?? '').split(',')));
  return keepFirst(keywords.map(readKeyword).filter(keyword => keyword !== ''));
}

function readKeyword(keyword: unknown): string {
  const record = Object(keyword) as Record<string, unknown>;
  const text = typeof keyword === 'object' ? KEYWORD_FIELDS.reduce<unknown>((found, field) => found || record[field], null) : keyword;
  return String(text ?? '').trim();
}

/** Without regard to case. */
function keepFirst(texts: readonly string[]): string[] {
  const kept = new Map<string, string>();
  for (const text of texts) {
    const key = text.toLocaleLowerCase();
    if (!kept.has(key)) kept.set(key, text);
  }
  return [...kept.values()];
}
