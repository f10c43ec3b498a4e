import { error as logError } from '../../platform/logger.ts';
import type { RefreshError, ScrapeSuccess } from '../../shared/agencies.ts';
import type { Dictionary } from '../../shared/application.ts';
import { getRuntimeState, updateAgencyState } from '../agencies/agencyState.ts';
import { getLanguage, t } from '../common/translations.ts';
import { isOwnTrouble } from '../common/trouble.ts';
import { getDatabase } from '../database/assetDatabase.ts';
import { getLackingNotes, replaceLackingNotes } from '../database/assetDb/lackingNotes.ts';
import { SALES_NOTES } from '../database/assetDb/salesStore.ts';
import type { Lacking } from '../database/records.ts';
import { isTold, isUrgent, noteLacking } from '../scraper/lacking.ts';
import { getSiteAdvice } from '../scraper/pages/siteAdvice.ts';
import { isLoginFailure, isOutOfReach, isSessionEnd, isTimeout } from '../scraper/pages/siteError.ts';
import { OtherAccountError } from './account.ts';
import type { RefreshRun } from './runSteps.ts';
import type { Booking } from './salesRead.ts';

interface Problems {
  booking: Booking;
  /** The steps that have failed. */
  failures: readonly RefreshError[];
}

const MOST_NAMED_PERIODS = 6;

/**
 * For a step without which the sales can be read: the update goes on when it fails, also when only its pages keep hanging. But a site that
 * is out of reach or asks for a login has no sales to show. Gives null when it has failed.
 */
export async function tolerate<Result>(
  run: Pick<RefreshRun, 'agency' | 'today' | 'canBeginAnew' | 'failures'>, stage: string, step: () => Promise<Result>, areSalesRead = false,
): Promise<Result | null> {
  const db = getDatabase();
  let result: Result | null = null;
  try {
    result = await step();
  } catch (error) {
    const isOver = isLoginFailure(error) || (isOutOfReach(error) && !isTimeout(error)) || (run.canBeginAnew && isSessionEnd(error));
    if (isOwnTrouble(error) || (!areSalesRead && isOver)) throw error;
    logError(`[${run.agency.id}] ${stage} failed; the sales are updated all the same:`, error);
    run.failures.push(describeError(error, stage));
  }
  const notes = getLackingNotes(db, run.agency.id, ['step'], [stage]);
  const lacking: Lacking[] = run.failures.some(failure => failure.stage === stage) ? [{ kind: 'step', what: stage }] : [];
  replaceLackingNotes(db, run.agency.id, notes, noteLacking(notes, () => true, lacking, run.today));
  return result;
}

/** What helps when an update has failed; null when the user can do nothing about it. */
export function adviseOnFailure(error: unknown, agency: string): string | null {
  return error instanceof OtherAccountError ? error.advice : getSiteAdvice(error, agency);
}

/** What the user is told after an update that was not whole, and what a report may hold of it. */
export function describeProblems(
  { agency: { id, name: agency }, today, refusals }: Pick<RefreshRun, 'agency' | 'today' | 'refusals'>,
  { booking: { withoutRate, reason }, failures }: Problems,
): Pick<ScrapeSuccess, 'partial' | 'message' | 'error'> {
  const notes = getLackingNotes(getDatabase(), id, [...SALES_NOTES, 'silence', 'balance', 'details', 'batch', 'list', 'step']);
  // An update can go on past midnight.
  const told = notes.filter(note => note.askedOn >= today && isTold(note, note.askedOn));
  const months = told.filter(({ kind }) => SALES_NOTES.includes(kind)).map(({ what }) => what);
  const fileCount = told.filter(({ kind }) => kind === 'details').length;
  // Once the user knows that a site never shows the details of some files, a new one of them is no news.
  const isNews = fileCount > notes.filter(note => note.kind === 'details' && !isUrgent(note, today)).length;
  const unread = [
    months.length > 0 && t('scraper.monthsUnread', { agency, months: describePeriods(months) }),
    isNews && t('scraper.detailsUnread', { agency, count: fileCount.toLocaleString(getLanguage()) }),
  ].filter(Boolean);
  const isPortfolioUnread = told.some(({ kind, what }) => (
    kind === 'batch' || kind === 'list' || (kind === 'step' && failures.some(({ stage }) => stage === what))));
  // The other texts say that the sales were updated.
  const isSilent = told.some(({ kind }) => kind === 'silence');
  const isBalanceUnread = told.some(({ kind }) => kind === 'balance');
  const message = isSilent ? t('scraper.noSales', { agency }) : [
    ...unread,
    unread.length > 0 && t('scraper.readAgain'),
    withoutRate > 0 && t('scraper.ratesMissing', { agency, count: withoutRate }),
    isBalanceUnread && t('scraper.balanceUnread', { agency }),
    isPortfolioUnread && t('scraper.portfolioReadProblem', { agency }),
  ].filter(Boolean).join(' ');
  if (message === '') return {};
  // What is missing in the earnings comes before what is missing elsewhere.
  const areSalesMissing = isSilent || months.length > 0 || withoutRate > 0;
  const ofSales: RefreshError = { name: 'Error', message, stage: 'earnings', found: reason };
  const ofBalance: RefreshError = { name: 'Error', message, stage: 'balance' };
  const [error = { name: 'Error', message }] = [
    ...(areSalesMissing ? [ofSales] : []), ...(isPortfolioUnread ? failures : []), ...(isBalanceUnread ? [ofBalance] : []), ...refusals,
  ];
  return { partial: true, message, error };
}

/** Tells in the active language why updates have failed. Only the texts are stored, in the language of before. */
export function translateUpdateProblems(before: Dictionary): void {
  for (const [agencyId, { updateProblem }] of Object.entries(getRuntimeState())) {
    if (updateProblem) updateAgencyState(agencyId, { updateProblem: translateAgain(updateProblem, before) });
  }
}

function translateAgain(told: string, before: Dictionary): string {
  for (const section of ['scraper', 'session', 'message']) {
    for (const [name, text] of Object.entries(before[section] as Record<string, string>)) {
      const pattern = text.replace(/[^\w\s{}]/g, '\\$&').replace(/\{(\w+)\}/g, '(?<$1>.*)');
      const match = new RegExp(`^${pattern}$`).exec(told);
      if (match) return t(`${section}.${name}`, match.groups);
    }
  }
  return told;
}

export function describeError(error: unknown, stage?: string): RefreshError {
  const { name, message } = error instanceof Error ? error : new Error(String(error));
  return { name, message, ...(stage && { stage }) };
}

function describePeriods(lacking: readonly string[]): string {
  // Of a year that is lacking, no month needs to be named.
  let periods = [...new Set(lacking)].filter(period => !lacking.some(other => other !== period && period.startsWith(other))).sort();
  // Many days are named by their months, and many months by their years.
  for (const { length } of ['YYYY-MM', 'YYYY']) {
    if (periods.length > MOST_NAMED_PERIODS) periods = [...new Set(periods.map(period => period.slice(0, length)))];
  }
  return periods.map(period => {
    const month = period.length > 'YYYY'.length ? 'long' : undefined;
    const day = period.length > 'YYYY-MM'.length ? 'numeric' : undefined;
    return new Date(period).toLocaleDateString(getLanguage(), { day, month, year: 'numeric', timeZone: 'UTC' });
  }).join(', ');
}
