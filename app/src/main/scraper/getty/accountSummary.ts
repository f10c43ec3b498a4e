import type { AgencyConfig } from '../../../shared/agencies.ts';
import { readAmount, readCount } from '../../common/amounts.ts';
import { systemClock } from '../../common/clock.ts';
import type { AccountSummary } from '../../database/records.ts';
import { lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { openAccountPage } from './accountManagement.ts';
import { isPortfolioAddress } from './publicPages.ts';

/** Who the contributor is to buyers, and where their portfolio is. */
export async function getAccountSummary(
  scrapeWindow: ScrapePage, _agency: AgencyConfig, clock = systemClock,
): Promise<AccountSummary> {
  const { contributorId, portfolioName, links, rows } = await openAccountPage(scrapeWindow, {
    step: 'account profile',
    address: '/Account/Profile',
    find: () => lookInPage(scrapeWindow, readProfile),
    failure: 'Getty authenticated account profile could not be loaded.',
    clock,
  });
  if (!contributorId) throw new Error('Getty contributor ID could not be found on the account profile page.');
  const contentTypes = rows.filter(cells => cells.length >= 5).map(createContentType);
  return {
    contributorId,
    contributorName: portfolioName,
    publicProfileUrl: links.find(isPortfolioAddress) ?? null,
    portfolioText: portfolioName,
    // No page tells a balance.
    availableEarnings: 0,
    yearToDateDownloads: contentTypes.reduce((sum, { yearToDateDownloads }) => sum + (yearToDateDownloads ?? 0), 0),
    contentTypes,
    scrapedAt: new Date(clock.now()).toISOString(),
  };
}

function createContentType([label = '', joinDate, exclusivity, downloads = '', rate = '']: string[], index: number) {
  return {
    contentType: normalizeContentType(label, index),
    sourceContentType: label,
    joinDate,
    exclusivity,
    yearToDateDownloads: readCount(downloads),
    royaltyRate: readAmount(rate, 'last'),
    sourceRoyaltyRate: rate,
  };
}

/** The site speaks the contributor's language. */
function normalizeContentType(label: string, index: number): string {
  const text = label.toLowerCase();
  if (/photo|foto/.test(text)) return 'photo';
  if (text.includes('illustr')) return 'illustration';
  return text.includes('video') ? 'video' : `content-${index + 1}`;
}

/** Runs in the page. The contributor's own name and address stand there too, and stay there. */
function readProfile(page: PageTools) {
  const field = document.querySelector<HTMLInputElement>('#Details_VendorId, input[name$="VendorId"]');
  if (!field || !(field.form ?? document.querySelector('form[action*="/Account/Profile"]'))) return null;
  const table = document.querySelector<HTMLTableElement>('main.content table.table.table-striped')
    ?? document.querySelector<HTMLTableElement>('table.table.table-striped');
  const rows = Array.from(table?.tBodies ?? []).flatMap(body => Array.from(body.rows));
  return {
    contributorId: field.value,
    portfolioName: document.querySelector<HTMLInputElement>('#Details_ProfileAttributes_PortfolioName')?.value ?? null,
    links: Array.from(document.querySelectorAll<HTMLAnchorElement>('a[href*="/portfolio/"]'), link => link.href),
    rows: rows.map(row => page.texts('td', row)),
  };
}
