/*
 * Fetches the list of upload batches and the items of a batch, and gives them back as raw records
 * once their shape has been checked. Both calls go through one request function, which spaces the
 * requests, lets repeatAttempt repeat failed ones and turns bad statuses and bodies into a
 * GettyScrapeError. The flag for the first request is shared by both, so the pace holds across the
 * whole client and not just within one call.
 */
import type { Clock } from '../../../common/clock.ts';
import type { RawRecord } from '../../../database/assetDb/helpers.ts';
import { isWholeList } from '../../items/statusSync.ts';
import { textOrNull } from '../../items/submissionStatus.ts';
import { type PageFetchResult, getPauseMs, getRetryDelayMs } from '../../pages/requestKit.ts';
import { repeatAttempt } from '../../pages/site.ts';
import { ERROR_KIND, GettyScrapeError, type StepDetails } from '../../pages/siteError.ts';
import { contributorSite } from '../sites.ts';

export const API_BASE = '/api/submission/v1';
export const BATCH_PAGE_SIZE = 20;
/** An item that was never submitted has no `master_id` yet, and a failed upload can lack its name. */
const REQUIRED_CONTRIBUTION_FIELDS = ['id', 'status'];

export type EspClient = ReturnType<typeof createEspClient>;

interface BatchListPage {
  items: RawRecord[];
  meta: { total_items: number };
}

/**
 * Reads the contributor's uploads from the interface behind the site's own pages, at a visitor's pace. `fetchJson` makes one GET
 * of a path from the signed-in contributor page.
 */
export function createEspClient(fetchJson: (path: string) => Promise<PageFetchResult>, clock: Clock) {
  let isFirst = true;

  /** All upload batches, newest first. */
  async function listBatches(): Promise<RawRecord[]> {
    const step = 'list-batches';
    // The end of next year, so that the range doesn't shut out the newest batches: in 2026 it is
    // 2027-12-31.
    const lastDay = `${new Date(clock.now()).getFullYear() + 1}-12-31`;
    const batches: RawRecord[] = [];
    for (let page = 1; ; page += 1) {
      const path = `${API_BASE}/submission_batches?page_size=${BATCH_PAGE_SIZE}&page=${page}`
        + `&date_from=2000-01-01&date_to=${lastDay}&sort_column=created_at&sort_order=DESC`;
      const { items, meta: { total_items: total } } = await request(step, path, isBatchListPage, {
        message: 'The batch list has an unexpected structure.', expected: 'items[] and meta.total_items',
      });
      batches.push(...items);
      // Two pages more than the total needs, since pages can come short: 45 batches give 3 + 2 =
      // 5. The limit ends the loop when the site keeps sending items without reaching its total.
      const lastPage = Math.ceil(total / BATCH_PAGE_SIZE) + 2;
      if (batches.length < total && items.length > 0 && page < lastPage) continue;
      // A small shortfall passes, as 5 of 7 does in the tests; 5 of 45 is an error. A partial list
      // must not pass for a whole one, because the sync treats stored batches that aren't listed
      // as vanished.
      if (isWholeList(batches.length, total)) return batches;
      throw createShapeError(step, {
        message: `Collected ${batches.length} batches but Getty reports ${total}.`, expected: `${total} batches`,
        found: { collected: batches.length },
      });
    }
  }

  /** All items of one batch. */
  async function fetchBatchItems(batchId: string): Promise<RawRecord[]> {
    const step = 'fetch-batch-items';
    const path = `${API_BASE}/submission_batches/${encodeURIComponent(batchId)}/contributions`
      + '?with_asset_view_data=true&with_brief_notes=true';
    const items = await request<RawRecord[]>(step, path, Array.isArray, {
      message: 'The batch items have an unexpected structure.', expected: 'array of contributions',
    });
    for (const item of items) {
      // A blank value counts as missing, and an entry that is null lacks both fields.
      const missing = REQUIRED_CONTRIBUTION_FIELDS.filter(field => textOrNull(item?.[field]) === null);
      if (missing.length === 0) continue;
      throw createShapeError(step, {
        message: `An item is missing required fields: ${missing.join(', ')}.`, url: path,
        expected: REQUIRED_CONTRIBUTION_FIELDS.join(', '), found: item,
      });
    }
    return items;
  }

  /** An answer that is not as `isExpected` is asked for once more: it can be an apology with status 200. */
  async function request<Answer>(
    step: string, path: string, isExpected: (answer: unknown) => answer is Answer,
    mismatch: Pick<StepDetails, 'message' | 'expected'>,
  ): Promise<Answer> {
    // Only before the first attempt: the waits between repeated ones come from pauseMs below.
    if (!isFirst) await clock.sleep(getPauseMs(clock.random));
    isFirst = false;
    return repeatAttempt(contributorSite, { step, clock }, async attempts => {
      const { status, retryAfter, body, networkError = 'no response', code = 'ERR_CONNECTION_CLOSED' } = await fetchJson(path);
      const pauseMs = getRetryDelayMs(attempts - 1, retryAfter);
      // Status 0 means that no answer came, so the error carries null.
      const failure = { step, status: status || null, url: path, attempts, pauseMs };
      if (status < 200 || status > 299) {
        const details = status === 0
          ? { code, message: `The request failed: ${networkError}.` }
          : status === 401 || status === 403
            ? { kind: ERROR_KIND.AUTH, outlook: 'lasting', message: `Getty rejected the session (HTTP ${status}).` } as const
            : { kind: ERROR_KIND.HTTP, message: `Unexpected HTTP ${status}.` };
        throw new GettyScrapeError({ ...failure, ...details });
      }
      // Both checks turn down a null body, so it reaches the message about JSON below.
      if (isExpected(body)) return body;
      const expectation = body !== null ? mismatch : { message: 'The response was not valid JSON.', expected: 'JSON body' };
      throw createShapeError(step, { ...failure, ...expectation, found: body });
    });
  }

  return { listBatches, fetchBatchItems };
}

function isBatchListPage(answer: unknown): answer is BatchListPage {
  const { items, meta } = (answer ?? {}) as Partial<BatchListPage>;
  // A total sent as text, such as '1', is refused: the paging calculates with it as a number.
  return Array.isArray(items) && items.every(item => textOrNull(item?.id) !== null) && Number.isInteger(meta?.total_items);
}

function createShapeError(step: string, details: Omit<StepDetails, 'step' | 'kind'>): GettyScrapeError {
  return new GettyScrapeError({ step, kind: ERROR_KIND.SHAPE, ...details });
}
