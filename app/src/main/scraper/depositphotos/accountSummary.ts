import type { AgencyConfig } from '../../../shared/agencies.ts';
import { readAmount } from '../../common/amounts.ts';
import { systemClock } from '../../common/clock.ts';
import type { AccountSummary } from '../../database/records.ts';
import type { PageRequest } from '../pages/openPage.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { isRefusal } from '../pages/siteError.ts';
import { readPage, site } from './page.ts';

/** What a page tells of the account that it belongs to. */
interface AccountPage {
  /** What can be withdrawn, in US dollars. */
  balance: string;
  /** The first is that of the contributor's own public portfolio. */
  links: string[];
  name: string | null;
}

export async function getAccountSummary(
  scrapeWindow: ScrapePage, _agency: AgencyConfig, clock = systemClock,
): Promise<AccountSummary> {
  // The sales come without either page.
  const read = (request: PageRequest<AccountPage>): Promise<AccountPage | null> => (
    readPage(scrapeWindow, request, readAccount, () => true).catch((error: unknown) => {
      if (!isRefusal(error)) throw error;
      return null;
    }));
  const earnings = await read({ step: 'balance', address: '/request-earnings.html', isComplete: ({ balance }) => balance, clock });
  // The readers of counts take theirs from this page, too, when it is the last one.
  const files = await read({
    step: 'account summary', address: '/files.html', proof: 'table, a[href^="/files/pending"]', isComplete: findProfile, clock,
  });
  return buildAccountSummary(files, earnings, new Date(clock.now()).toISOString());
}

/** Only `files` can be relied on to tell whose account it is. The other page often does, too, which helps when that has moved. */
export function buildAccountSummary(files: AccountPage | null, earnings: AccountPage | null, scrapedAt: string): AccountSummary {
  const page = findProfile(files) ? files : earnings;
  const profile = findProfile(page);
  return {
    contributorId: profile ? /\d+/.exec(profile)![0] : null,
    contributorName: page?.name || null,
    publicProfileUrl: profile ? site.origin + profile : null,
    availableEarnings: readAmount(earnings?.balance ?? '', 'point'),
    currency: 'USD',
    scrapedAt,
  };
}

function findProfile(page: AccountPage | null): string | undefined {
  return page?.links.find(link => /^\/portfolio-\d+\.html/.test(link));
}

/** Runs in the page. */
function readAccount(page: PageTools): AccountPage {
  return {
    // Until the amount comes, another one can follow, such as the least that is paid out.
    balance: /available\s+to\s+withdraw:(.*\d.*|\s*(?:USD?)?[^\w\n]*\d.*)/i.exec(document.body.innerText)?.[1] ?? '',
    links: Array.from(document.querySelectorAll('a[href^="/portfolio-"]'), link => link.getAttribute('href')!),
    name: page.text('[class*="user-name"], [class*="username"]'),
  };
}
