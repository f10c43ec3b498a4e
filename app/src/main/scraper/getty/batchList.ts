import { info, warn } from '../../../platform/logger.ts';
import { getBaseDomain } from '../../agencies/agencyDomains.ts';
import { readCount } from '../../common/amounts.ts';
import type { Clock } from '../../common/clock.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import { pollPage } from '../pages/pageLoading.ts';
import { inPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { contributorSite, publicSite } from './sites.ts';

/**
 * The contributor's batches as their pages show them, for a scan of the portfolio that `includeBatches`. No update does: the interface behind these
 * pages tells the same much faster.
 */

type BatchCard = NonNullable<ReturnType<typeof readBatchCard>>;
export type Contribution = BatchCard['rows'][number] & { batch?: ReturnType<typeof createBatchSummary> };

const ROWS_TIMEOUT_MS = 15_000;
const NEXT_PAGE_TIMEOUT_MS = 10_000;
const maximumGettyBatchPages = 100;

const CARD = '[data-cy="submission-batch-list-item"]';
const DETAILS_BUTTON = '[data-cy="submission-batch-show-details-button"]';
const NEXT_PAGE = 'button[aria-label="Go to next page"]';
/** Every published item in the order of the list. */
export async function getGettyBatchAssetDetails(scrapeWindow: ScrapePage, clock: Clock): Promise<RawAssetRecord[]> {
  await openPage(scrapeWindow, contributorSite, {
    step: 'batch list',
    address: '/contribute',
    proof: CARD,
    failure: 'Getty ESP batch list did not finish loading.',
    clock,
  });
  await clearFilters(scrapeWindow, clock);

  const assets: RawAssetRecord[] = [];
  const processedIds = new Set<string>();
  let lastSignature = '';
  for (let batchPage = 1; batchPage <= maximumGettyBatchPages; batchPage += 1) {
    const signature = await pollPage(async () => {
      const links = await inPage(scrapeWindow, listBatchLinks, CARD);
      return links !== lastSignature && links;
    }, { timeoutMs: NEXT_PAGE_TIMEOUT_MS, clock });
    if (!signature) break;
    lastSignature = signature;
    for (let index = 0; await readBatch(index);) index += 1;
    if (!await inPage(scrapeWindow, clickEnabled, NEXT_PAGE)) break;
  }
  info(`[getty] ESP batch scan found ${assets.length} published asset record(s).`);
  return assets;

  /** False when there is none at this position. */
  async function readBatch(index: number): Promise<boolean> {
    const look = () => inPage(scrapeWindow, readBatchCard, CARD, index, getBaseDomain(publicSite.origin));
    const card = await look();
    if (!card) return false;
    const batch = createBatchSummary(card);
    // The site shows a batch again when a new one has moved the list on.
    if (batch.batchId && processedIds.has(batch.batchId)) return true;
    processedIds.add(batch.batchId ?? '');
    if (card.rows.length === 0) await inPage(scrapeWindow, clickEnabled, DETAILS_BUTTON, CARD, index);
    const rows = await pollPage(async () => {
      const shown = await look();
      return shown !== null && shown.rows.length > 0 && shown.rows;
    }, { timeoutMs: ROWS_TIMEOUT_MS, clock });
    if (!rows) warn(`[getty] ESP batch ${index + 1} contribution rows did not load.`);
    assets.push(...createBatchAssets(rows ?? [], batch));
    return true;
  }
}

function createBatchSummary({ name, url, type, info: batchInfoText, counts }: BatchCard) {
  const statusCounts = Object.fromEntries(Object.entries(counts).map(([key, text]) => [key, readCount(text ?? '')]));
  const numbers = Object.values(statusCounts);
  return {
    batchId: /\/contribute\/batches\/(\d+)/.exec(url ?? '')?.[1] ?? null,
    batchName: name,
    batchUrl: url,
    batchType: type,
    batchInfoText,
    statusCounts,
    totalContributions: numbers.includes(null) ? null : numbers.reduce<number>((sum, count) => sum + count!, 0),
  };
}

/** Only what was published has a number. A row can be shown twice: the later one counts. */
function createBatchAssets(rows: readonly Contribution[], batch: ReturnType<typeof createBatchSummary>): RawAssetRecord[] {
  const contributions = new Map(rows.map(row => [row.contributionId ?? row.assetId, row]));
  contributions.delete(null);
  return [...contributions.values()].filter(({ assetId }) => /^\d+$/.test(assetId ?? '')).map(row => ({
    sourceId: row.assetId,
    id: row.assetId,
    assetId: row.assetId,
    ...readMedia(batch.batchType),
    title: row.headline,
    originalName: row.originalName,
    status: row.status,
    landingUrl: row.assetUrl,
    thumbUrl: row.thumbnailUrl,
    gettyContributions: [{ ...row, batch }],
  }));
}

/** The site names the types of batches in the contributor's language. */
function readMedia(batchType: string | null): { assetType: string; mediaType: string | null } {
  const type = batchType?.toLowerCase() ?? '';
  if (type.includes('video')) return { assetType: 'film', mediaType: 'Film' };
  if (type.includes('illustr')) return { assetType: 'image', mediaType: 'Illustration' };
  return { assetType: 'image', mediaType: /still|photo|foto/.test(type) ? 'Photography' : null };
}

/** The site remembers what the contributor looked for last. */
async function clearFilters(scrapeWindow: ScrapePage, clock: Clock): Promise<void> {
  const click = (name: string) => inPage(scrapeWindow, clickEnabled, `[data-cy="${name}"]`);
  await click('open-search-and-filter-button');
  await clock.sleep(250);
  if (await click('clear-filters')) await clock.sleep(750);
  await click('close-search-and-filter-drawer');
}

/** Runs in the page, as the ones below. */
function listBatchLinks(_page: PageTools, card: string): string {
  const links = document.querySelectorAll<HTMLAnchorElement>(`${card} a[href*="/contribute/batches/"]`);
  return [...new Set(Array.from(links, link => link.href))].join('|');
}

function clickEnabled(_page: PageTools, selector: string, card?: string, index = 0): boolean {
  const scope = card ? document.querySelectorAll(card)[index] : document;
  const button = scope?.querySelector<HTMLButtonElement>(selector);
  if (!button || button.disabled || button.ariaDisabled === 'true') return false;
  button.click();
  return true;
}

function readBatchCard(page: PageTools, selector: string, index: number, publicDomain: string) {
  const card = document.querySelectorAll(selector)[index];
  if (!card) return null;
  const find = (name: string, scope: Element = card) => scope.querySelector(`[data-cy^="${name}"]`);
  const readRow = (row: Element) => ({
    contributionId: row.getAttribute('data-cy')!.slice('row-'.length) || null,
    assetId: page.text(find('contribution-id-', row)),
    originalName: page.text(find('table-contribution-file-name-', row)),
    headline: page.text(find('table-contribution-headline-', row)),
    status: page.text(find('table-contribution-status-', row)),
    statusCode: find('batch-status-', row)?.getAttribute('data-cy') ?? null,
    assetUrl: Array.from(row.querySelectorAll('a')).find(link => link.hostname.endsWith(publicDomain))?.href ?? null,
    thumbnailUrl: row.querySelector('img')?.currentSrc ?? null,
  });
  return {
    name: page.text(find('submission-batch-name')),
    url: card.querySelector<HTMLAnchorElement>('a[href*="/contribute/batches/"]')?.href ?? null,
    type: page.text(find('submission-type-label')),
    info: page.texts('p', card).find(text => text.includes('|')) ?? null,
    counts: {
      accepted: page.text(find('batch-status-counts-accepted')),
      rejected: page.text(find('batch-status-counts-rejected')),
      needsRevision: page.text(find('batch-status-counts-needs-revision')),
      inReview: page.text(find('batch-status-counts-in-review')),
      notSubmitted: page.text(find('batch-status-counts-not-submitted')),
    },
    rows: Array.from(card.querySelectorAll('tr[data-cy^="row-"]'), readRow),
  };
}
