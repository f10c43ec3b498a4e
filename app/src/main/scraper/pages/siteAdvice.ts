import { isGone, LoadError } from '../../../platform/errors.ts';
import { t } from '../../common/translations.ts';
import { explainTrouble } from '../../common/trouble.ts';
import { isRetryableStatus } from './requestKit.ts';
import { ERROR_KIND, GettyScrapeError } from './scrapeError.ts';
import { SessionError, SiteError, UNSOLVED_CHALLENGE } from './siteError.ts';

/**
 * What keeps an agency's site from being read, and what helps, in the user's language. Null when the user can do nothing
 * about it: then the error's own message belongs in a report.
 */
export function getSiteAdvice(error: unknown, agency: string): string | null {
  const key = findAdvice(error);
  return explainTrouble(error) ?? (key && t(`scraper.${key}`, { agency, status: (error as SiteError).status ?? '' }));
}

function findAdvice(error: unknown): string | null {
  if (isGone(error)) return 'windowClosed';
  // An aborted load: another one, or the site itself, has taken its place.
  if (error instanceof LoadError) return error.code === 'ERR_ABORTED' ? null : adviseOnCode(error.code);
  if (error instanceof SessionError) return 'sessionEnded';
  if (error instanceof GettyScrapeError) {
    if (error.kind === ERROR_KIND.AUTH) return 'sessionEnded';
    if (error.kind === ERROR_KIND.NETWORK) return 'notReached';
  } else if (!(error instanceof SiteError)) {
    return null;
  } else if (error.code !== null) {
    if (error.code === UNSOLVED_CHALLENGE) return 'botCheckUnsolved';
    return adviseOnCode(error.code);
  }
  // With such a status, the site refuses its visitors for a while. It has not changed, so no report is needed.
  return error.status === 403 || isRetryableStatus(error.status ?? 0) ? 'siteTrouble' : null;
}

function adviseOnCode(code: string): string {
  return code === 'ERR_TIMED_OUT' ? 'noAnswer' : 'notReached';
}
