import type { AgencyConfig } from '../../../shared/agencies.ts';
import { readAmount } from '../../common/amounts.ts';
import { systemClock } from '../../common/clock.ts';
import type { AccountSummary } from '../../database/records.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { nullIfMissing } from '../pages/siteError.ts';
import { readPage, site } from './page.ts';

interface Profile {
  links: string[];
  name: string | null;
}

export async function getAccountSummary(
  scrapeWindow: ScrapePage, _agency: AgencyConfig, clock = systemClock,
): Promise<AccountSummary> {
  const withdrawal = { step: 'balance', address: '/request-earnings.html', isComplete: ([balance]: string[]) => balance, clock };
  const [balance = ''] = await nullIfMissing(readPage(scrapeWindow, withdrawal, readBalance, () => true)) ?? [];
  // The readers of counts take theirs from this page, too, when it is the last one.
  const summary = { step: 'account summary', address: '/files.html', proof: 'a[href^="/portfolio-"]', clock };
  const profile = await readPage(scrapeWindow, summary, readProfile, ({ links }) => links.some(isProfile));
  return buildAccountSummary(profile, balance, new Date(clock.now()).toISOString());
}

/** `balance`: what can be withdrawn, in US dollars. */
export function buildAccountSummary({ links, name }: Profile, balance: string, scrapedAt: string): AccountSummary {
  const profile = links.find(isProfile);
  if (!profile) throw new Error('Depositphotos account summary: contributor id not found');
  return {
    contributorId: /\d+/.exec(profile)![0],
    contributorName: name || null,
    publicProfileUrl: site.origin + profile,
    availableEarnings: readAmount(balance, 'point'),
    currency: 'USD',
    scrapedAt,
  };
}

function isProfile(link: string): boolean {
  return /^\/portfolio-\d+\.html/.test(link);
}

/** Runs in the page, as the one below. */
function readProfile(page: PageTools): Profile {
  return {
    links: Array.from(document.querySelectorAll('a[href^="/portfolio-"]'), link => link.getAttribute('href')!),
    name: page.text('[class*="user-name"], [class*="username"]'),
  };
}

function readBalance(): string[] {
  // Until the amount comes, another one can follow, such as the least that is paid out.
  return /available\s+to\s+withdraw:(.*\d.*|\s*(?:USD?)?[^\w\n]*\d.*)/i.exec(document.body.innerText)?.slice(1) ?? [];
}
