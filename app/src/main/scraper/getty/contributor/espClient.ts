import { type Clock, systemClock } from '../../../common/clock.ts';
import { isWholeList } from '../../items/statusSync.ts';
import {
  type PageFetchResult, getPauseMs, getRetryDelayMs, isRetryableStatus, requestJson,
} from '../../pages/requestKit.ts';
import type { ScrapePage } from '../../pages/scrapeWindow.ts';
import { ERROR_KIND, GettyScrapeError, type StepDetails } from '../../pages/siteError.ts';
import {
  type RawBatch, type RawContribution, REQUIRED_CONTRIBUTION_FIELDS, findMissingContributionFields,
} from '../submissionModel.ts';

export const API_BASE = '/api/submission/v1';
export const BATCH_PAGE_SIZE = 20;
const REFRESH_TIMEOUT_MS = 30_000;

interface EspClientOptions {
  /** Makes one GET of a path from the signed-in contributor page. */
  fetchJson: (path: string) => Promise<PageFetchResult>;
  log?: (text: string) => void;
  clock?: Clock;
}

export interface EspClient {
  /** All upload batches, newest first. */
  listBatches(): Promise<RawBatch[]>;
  /** All items of one batch. */
  fetchBatchItems(batchId: string): Promise<RawContribution[]>;
  /** How many requests were made; one that was tried again counts once. */
  getCallCount(): number;
}

interface BatchListPage {
  items: RawBatch[];
  meta: { total_items: number };
}

/** Reads the contributor's uploads from the interface behind the site's own pages, at a visitor's pace. */
export function createEspClient({ fetchJson, log = () => {}, clock = systemClock }: EspClientOptions): EspClient {
  let callCount = 0;

  async function listBatches(): Promise<RawBatch[]> {
    const step = 'list-batches';
    const lastDay = `${new Date(clock.now()).getFullYear() + 1}-12-31`;
    const batches: RawBatch[] = [];
    for (let page = 1; ; page += 1) {
      const path = `${API_BASE}/submission_batches?page_size=${BATCH_PAGE_SIZE}&page=${page}`
        + `&date_from=2000-01-01&date_to=${lastDay}&sort_column=created_at&sort_order=DESC`;
      const answer = await request(step, path, isBatchListPage);
      if (!isBatchListPage(answer)) {
        throw createShapeError(step, {
          message: 'The batch list has an unexpected structure.', url: path, expected: 'items[] and meta.total_items',
          found: answer,
        });
      }
      const { items, meta: { total_items: total } } = answer;
      batches.push(...items);
      const lastPage = Math.ceil(total / BATCH_PAGE_SIZE) + 2;
      if (batches.length < total && items.length > 0 && page < lastPage) continue;
      if (batches.length === total || isWholeList(batches.length, total)) return batches;
      throw createShapeError(step, {
        message: `Collected ${batches.length} batches but Getty reports ${total}.`, expected: `${total} batches`,
        found: { collected: batches.length },
      });
    }
  }

  async function fetchBatchItems(batchId: string): Promise<RawContribution[]> {
    const step = 'fetch-batch-items';
    const path = `${API_BASE}/submission_batches/${encodeURIComponent(batchId)}/contributions`
      + '?with_asset_view_data=true&with_brief_notes=true';
    const items = await request(step, path, Array.isArray);
    if (!Array.isArray(items)) {
      throw createShapeError(step, {
        message: 'The batch items have an unexpected structure.', url: path, expected: 'array of contributions',
        found: items,
      });
    }
    for (const item of items as RawContribution[]) {
      const missing = findMissingContributionFields(item);
      if (missing.length === 0) continue;
      throw createShapeError(step, {
        message: `An item is missing required fields: ${missing.join(', ')}.`, url: path,
        expected: REQUIRED_CONTRIBUTION_FIELDS.join(', '), found: item,
      });
    }
    return items;
  }

  /** An answer that is not as `isExpected` is asked for once more: it can be an apology with status 200. */
  async function request(step: string, path: string, isExpected: (answer: unknown) => boolean): Promise<unknown> {
    if (callCount > 0) await clock.sleep(getPauseMs(clock.random));
    callCount += 1;
    for (let attempt = 0; ; attempt += 1) {
      const { status, retryAfter, body, networkError } = await fetchJson(path);
      const failure = { step, status, url: path, attempts: attempt + 1 };
      const isAnswer = status >= 200 && status <= 299;
      if (isAnswer && (attempt > 0 || isExpected(body))) {
        if (body !== null && !(body as { __unparsable?: true }).__unparsable) return body;
        throw createShapeError(step, {
          ...failure, message: 'The response was not valid JSON.', expected: 'JSON body', found: body,
        });
      }
      if (status === 401 || status === 403) {
        const message = `Getty rejected the session (HTTP ${status}).`;
        throw new GettyScrapeError({ ...failure, kind: ERROR_KIND.AUTH, message });
      }
      const delayMs = isAnswer || status === 0 || isRetryableStatus(status) ? getRetryDelayMs(attempt, retryAfter) : null;
      if (delayMs === null) throw createRequestError(failure, networkError);
      const reason = status === 0 ? 'network error' : status;
      log(`[getty] ${step}: HTTP ${reason}, retrying in ${Math.round(delayMs / 1000)}s.`);
      await clock.sleep(delayMs);
    }
  }

  return { listBatches, fetchBatchItems, getCallCount: () => callCount };
}

export function createPageFetcher(page: ScrapePage): EspClientOptions['fetchJson'] {
  return path => requestJson(page, path);
}

/** Reloads the contributor page; whatever comes of it, the next request will tell. */
export function createPageRefresher(page: ScrapePage, timeoutMs = REFRESH_TIMEOUT_MS): () => Promise<void> {
  return () => page.load(page.getUrl(), { timeoutMs }).catch(() => {});
}

function isBatchListPage(answer: unknown): answer is BatchListPage {
  const { items, meta } = (answer ?? {}) as Partial<BatchListPage>;
  return Array.isArray(items) && Number.isInteger(meta?.total_items);
}

function createShapeError(step: string, details: Omit<StepDetails, 'step' | 'kind'>): GettyScrapeError {
  return new GettyScrapeError({ step, kind: ERROR_KIND.SHAPE, ...details });
}

function createRequestError(
  failure: Omit<StepDetails, 'message' | 'kind'>, networkError = 'no response',
): GettyScrapeError {
  if (failure.status !== 0) {
    return new GettyScrapeError({ ...failure, kind: ERROR_KIND.HTTP, message: `Unexpected HTTP ${failure.status}.` });
  }
  const message = `The request failed: ${networkError}.`;
  return new GettyScrapeError({ ...failure, status: null, kind: ERROR_KIND.NETWORK, message });
}
