import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import type { PortfolioSnapshot } from '../../database/records.ts';
import { withChallengeRecovery } from '../pages/botCheck.ts';
import { lookInPage } from '../pages/pageScript.ts';
import { requestDocument } from '../pages/requestDocument.ts';
import { getPauseMs } from '../pages/requestKit.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { loadPage, NO_ITEMS, parseListTotal, site } from './page.ts';

/** The site counts photos, vectors and illustrations together. */
export async function getPortfolio(
  scrapeWindow: ScrapeWindow, _agency: AgencyConfig, clock = systemClock,
): Promise<PortfolioSnapshot> {
  const step = 'portfolio counts';
  const total = await loadPage(scrapeWindow, {
    step,
    address: '/account/online-files?itemstype=all',
    proof: '.account-pagination__counter, .account-list',
    find: async () => {
      const text = await lookInPage(scrapeWindow, page => page.shownText('body')) ?? '';
      return parseListTotal(text) ?? (NO_ITEMS.test(text) ? 0 : null);
    },
    failure: 'Dreamstime portfolio counts: online total not found',
    clock,
  });

  const readTabTotal = async (type: string): Promise<number> => {
    await clock.sleep(getPauseMs(clock.random));
    const request = {
      step: `${step} (${type})`, path: `/account/online-files?itemstype=${type}`, proof: '.account-content', clock,
    };
    const text = await withChallengeRecovery(scrapeWindow, site, '/account/online-files', () => {
      return requestDocument(scrapeWindow, site, request, (page, content) => page.text(content.body)!);
    }, clock);
    // A tab without files has no counter.
    return parseListTotal(text) ?? 0;
  };
  const videos = await readTabTotal('video');
  const audio = await readTabTotal('audio');
  if (videos + audio > total) throw new Error('Dreamstime portfolio counts: video and audio exceed the online total');

  const photos = total - videos - audio;
  const scrapedAt = new Date(clock.now()).toISOString();
  const portfolio = { total, photos, videos, vectors: 0, illustrations: 0, audio, scrapedAt };
  info('[dreamstime] Portfolio summary:', portfolio);
  return portfolio;
}
