import { isPackaged } from './runMode.ts';

/** The README names the variable to users of a packaged program. Quenmoor is the program's maker. */
export const isDebugEnabled = process.env.QUENMOOR_DEBUG === '1' || !isPackaged;

// Whoever reads the output can go first, as a closed terminal or `| head` does: the next line must not end the application.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});

export function debug(...values: unknown[]): void {
  if (isDebugEnabled) console.log(...values);
}

export function info(...values: unknown[]): void {
  console.log(...values);
}

export function warn(...values: unknown[]): void {
  console.warn(...values);
}

export function error(...values: unknown[]): void {
  console.error(...values);
}

/** The address without what could name an account, an item or a secret. */
export function redactUrl(value: unknown): string {
  if (value === null || value === undefined) return '';
  const text = String(value);
  if (!URL.canParse(text)) return text.split(/[?#]/, 1)[0]!;
  const url = new URL(text);
  // Addresses without a host (file:, data:) have the origin "null".
  const origin = url.origin === 'null' ? `${url.protocol}//${url.host}` : url.origin;
  return origin + url.pathname.replace(/\/\d{6,}(?=\/|$)/g, '/:id');
}
