import { isDiskFull } from '../common/trouble.ts';
import { UpdateError } from './updateError.ts';

const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '[::1]'];

/** What the log reads when a request of this kind fails. */
interface RequestTexts {
  insecure: string;
  redirected: string;
  failed: string;
  server: string;
}

/** Plain http counts only for a test server on this computer, and only where that is allowed. */
export function isAllowedUrl(address: string, { allowLocalhost = false } = {}): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  return protocol === 'https:' || (protocol === 'http:' && allowLocalhost && LOOPBACK_HOSTS.includes(hostname));
}

/** A successful answer from an allowed address, redirects included, its body still to be read. */
export async function requestSafely(
  address: string, texts: RequestTexts, { allowLocalhost, ...options }: RequestInit & { allowLocalhost: boolean },
): Promise<Response> {
  if (!isAllowedUrl(address, { allowLocalhost })) throw new UpdateError('insecure-url', texts.insecure);
  const response = await fetch(address, options).catch(error => { throw toUpdateError(error, texts); });
  const fault = findFault(response, texts, allowLocalhost);
  if (!fault) return response;
  await response.body?.cancel();
  throw fault;
}

/** The error of a broken transfer. A fault that was found in what arrived is an `UpdateError` already and stays so. */
export function toUpdateError(error: unknown, { failed }: RequestTexts): UpdateError {
  if (error instanceof UpdateError) return error;
  const { message, cause } = error as Error;
  // The client's own message says only that it failed.
  const reason = cause instanceof Error ? cause.message || message : message;
  return new UpdateError(isDiskFull(error) ? 'disk-full' : 'network', `${failed}: ${reason}`);
}

function findFault(response: Response, texts: RequestTexts, allowLocalhost: boolean): UpdateError | null {
  if (!isAllowedUrl(response.url, { allowLocalhost })) return new UpdateError('insecure-url', texts.redirected);
  const { ok, status } = response;
  if (!ok) return new UpdateError('network', `${texts.server} answered with status ${status}.`, status);
  return null;
}
