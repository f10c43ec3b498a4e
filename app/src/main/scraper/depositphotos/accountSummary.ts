import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { readAmount } from '../../common/amounts.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import type { AccountSummary } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import { pollPage } from '../pages/pageLoading.ts';
import { inPage, lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { site } from './page.ts';

const BALANCE_TIMEOUT_MS = 5000;

interface Profile {
  links: string[];
  name: string | null;
}

export async function getAccountSummary(
  scrapeWindow: ScrapePage, _agency: AgencyConfig, clock = systemClock,
): Promise<AccountSummary> {
  await openPage(scrapeWindow, site, {
    step: 'account summary', address: '/files.html', proof: 'table, a[href^="/files/pending"]', clock,
  });
  const profile = await inPage(scrapeWindow, readProfile);
  const balance = await getBalance(scrapeWindow, clock);
  const summary = buildAccountSummary(profile, balance, new Date(clock.now()).toISOString());
  info('[depositphotos] Account summary updated');
  return summary;
}

/** What can be withdrawn, in US dollars; null when the page doesn't say. */
export async function getBalance(scrapeWindow: ScrapePage, clock: Clock): Promise<number | null> {
  await openPage(scrapeWindow, site, { step: 'balance', address: '/request-earnings.html', proof: 'body', clock });
  const text = await pollPage(() => lookInPage(scrapeWindow, readBalance), { timeoutMs: BALANCE_TIMEOUT_MS, clock });
  return readAmount(text ?? '', 'point');
}

export function buildAccountSummary(
  { links, name }: Profile, balance: number | null, scrapedAt: string,
): AccountSummary {
  const profile = links.find(link => /^\/portfolio-\d+\.html/.test(link));
  if (!profile) throw new Error('Depositphotos account summary: contributor id not found');
  if (balance === null) throw new Error('Depositphotos account summary: balance not found');
  return {
    contributorId: /\d+/.exec(profile)![0],
    contributorName: name || null,
    publicProfileUrl: site.origin + profile,
    availableEarnings: balance,
    currency: 'USD',
    scrapedAt,
  };
}

/** Runs in the page, as the one below. */
function readProfile(page: PageTools): Profile {
  return {
    links: Array.from(document.querySelectorAll('a[href^="/portfolio-"]'), link => link.getAttribute('href')!),
    name: page.text('[class*="user-name"], [class*="username"]'),
  };
}

function readBalance(): string | null {
  return /available\s+to\s+withdraw:\s*(.*\d.*)/i.exec(document.body.innerText)?.[1] ?? null;
}
