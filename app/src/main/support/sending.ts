import { warn } from '../../platform/logger.ts';
import { addresses } from '../addresses.ts';
import { ReportError, type Report, type ReportFailure } from './reports.ts';

const SEND_TIMEOUT_MS = 30_000;

/** What the support service says by its status; every other refusal counts as "unavailable". */
const REFUSALS: Record<number, ReportFailure> = {
  400: 'reportInvalid',
  413: 'reportInvalid',
  422: 'reportInvalid',
  429: 'reportLimit',
};

/** Resolves when the support service has taken the report; else throws a `ReportError`. */
export async function sendReport(
  { route, body }: Report, { serviceAddress = addresses.support, timeoutMs = SEND_TIMEOUT_MS } = {},
): Promise<void> {
  if (!serviceAddress) throw new ReportError('reportUnavailable');
  const { ok, status } = await post(`${serviceAddress}/desktop/brindlemark/${route}`, JSON.stringify(body), timeoutMs);
  if (!ok) throw new ReportError(REFUSALS[status] ?? 'reportUnavailable');
}

async function post(address: string, body: string, timeoutMs: number): Promise<Response> {
  try {
    const response = await fetch(address, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body,
      // Followed, it can become a GET, whose success would pass for a report that arrived.
      redirect: 'error',
      signal: AbortSignal.timeout(timeoutMs),
    });
    await response.body?.cancel();
    return response;
  } catch (error) {
    warn('[support] Could not send a report:', (error as Error).message);
    throw new ReportError('reportUnavailable');
  }
}
