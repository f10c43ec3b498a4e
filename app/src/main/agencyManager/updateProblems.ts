import type { RefreshError, ScrapeSuccess } from '../../shared/agencies.ts';
import { getLanguage, t } from '../common/translations.ts';
import { getDatabase } from '../database/assetDatabase.ts';
import { getLackingNotes } from '../database/assetDb/lackingNotes.ts';
import { isTold, isUrgent } from '../scraper/lacking.ts';
import type { RefreshRun } from './runSteps.ts';

interface Problems {
  /** What is missing in the earnings comes before what is missing elsewhere. */
  ofSales: RefreshError | null;
  /** The steps that have failed. The user is told of them each time. */
  failures: readonly RefreshError[];
}

/** What the user is told after an update that was not whole, and what a report may hold of it. */
export function describeProblems(
  { agency: { id, name }, today, refusals }: Pick<RefreshRun, 'agency' | 'today' | 'refusals'>, { ofSales, failures }: Problems,
): Pick<ScrapeSuccess, 'partial' | 'message' | 'error'> {
  const notes = getLackingNotes(getDatabase(), id, ['details', 'batch', 'list']);
  const ofFiles = notes.filter(({ kind }) => kind === 'details');
  const fileCount = ofFiles.filter(note => isTold(note, today)).length;
  // Who has heard that a site never shows the details of some files need not hear it again of each new one.
  const isNews = fileCount > ofFiles.filter(note => !isUrgent(note, today)).length;
  const hasPortfolioProblem = failures.length > 0 || notes.some(note => note.kind !== 'details' && isTold(note, today));
  const message = [
    ofSales?.message,
    isNews && t('scraper.detailsUnread', { agency: name, count: fileCount.toLocaleString(getLanguage()) }),
    hasPortfolioProblem && t('scraper.portfolioReadProblem', { agency: name }),
  ].filter(Boolean).join(' ');
  const [error = { name: 'Error', message }] = [...(ofSales ? [ofSales] : []), ...failures, ...refusals];
  return message === '' ? {} : { partial: true, message, error };
}

export function describeError(error: unknown, stage?: string): RefreshError {
  const { name, message } = error instanceof Error ? error : new Error(String(error));
  return { name, message, ...(stage && { stage }) };
}
