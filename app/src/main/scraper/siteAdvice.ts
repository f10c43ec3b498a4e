import { t } from '../common/translations.ts';
import { isRetryableStatus } from './requestKit.ts';
import { ERROR_KIND, GettyScrapeError } from './scrapeError.ts';
import { SessionError, SiteError, UNSOLVED_CHALLENGE } from './siteError.ts';

/**
 * What keeps an agency's site from being read, and what helps, in the user's language. Null when the user can do nothing
 * about it: then the error's own message belongs in a report.
 */
export function getSiteAdvice(error: unknown, agency: string): string | null {
  const key = findAdvice(error);
  return key && t(`scraper.${key}`, { agency, status: (error as SiteError).status ?? '' });
}

function findAdvice(error: unknown): string | null {
  if (error instanceof SessionError) return 'sessionEnded';
  if (error instanceof GettyScrapeError) {
    if (error.kind === ERROR_KIND.AUTH) return 'sessionEnded';
    if (error.kind === ERROR_KIND.NETWORK) return 'notReached';
  } else if (!(error instanceof SiteError)) {
    return null;
  } else if (error.code !== null) {
    if (error.code === UNSOLVED_CHALLENGE) return 'botCheckUnsolved';
    return error.code === 'ERR_TIMED_OUT' ? 'noAnswer' : 'notReached';
  }
  return isRetryableStatus(error.status ?? 0) ? 'siteTrouble' : null;
}
