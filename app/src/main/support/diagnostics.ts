import { homedir } from 'node:os';

import type { AgencyId, RefreshError, ScrapeResult } from '../../shared/agencies.ts';
import type { AgencyRefreshFailure } from '../../shared/application.ts';

const MAX_ERROR_LENGTH = 1200;
const LOCAL_PATH = '[local path]';

const CONTROL_SEQUENCES = /\u001b\[[0-?]*[ -/]*[@-~]/g;

/**
 * Headers whose values hold blanks and semicolons: all up to the end of the line is secret. Only with a colon or an equals
 * sign behind it a "cookie" is a header, as errors also speak of cookie banners.
 */
const SECRET_HEADERS = /(authorization|cookies?)(?:[\\"']*\s*[:=]|(?<=authorization)\s+basic\s).+/gi;

/** The name of a secret. It may stand in quotes, or end a longer name (access_token). */
const SECRET_NAME = /(password|passwd|token|authorization|cookie|secret|api[ _-]?key)[\\"']*/;
/** A secret in quotes: up to the closing one, or to the end where the text was cut. JSON inside JSON has escaped quotes. */
const QUOTED_VALUE = /(?<quote>\\*["']).*?(?:(?<!\\)\k<quote>|$)/;

/** In this order: a later rule reads what an earlier one has left. */
const PRIVATE_TEXTS: [pattern: RegExp, replacement: string][] = [
  [/\bBearer\s+[\w.~+/-]+=*/gi, 'Bearer [redacted]'],
  [new RegExp(`${SECRET_NAME.source}\\s*[:=]\\s*(?:${QUOTED_VALUE.source}|[^\\s,;]+)`, 'gi'), '$1=[redacted]'],
  [/https?:\/\/[^\s<>"']*/gi, '[URL]'],
  [/\b[\w.%+-]{1,64}@[a-z\d.-]+\.[a-z]{2,}\b/gi, '[email]'],
  [/(?:(?<!\w)(?:\/Users\/|\/home\/|\/private\/|[a-z]:\\+Users\\+)|\[local path\])[^\s,;)]*/gi, LOCAL_PATH],
];

/** Holds the latest refresh that failed or finished with a problem, for the support dialog. */
export function createSupportDiagnostics() {
  let recentFailure: AgencyRefreshFailure | null = null;

  function recordAgencyRefreshFailure(
    agencyId: AgencyId, result: Partial<ScrapeResult>, occurredAt = new Date(),
  ): void {
    const error: Partial<RefreshError> = result.error ?? {};
    recentFailure = Object.freeze({
      agency: clean(agencyId, 80, 'Unknown agency'),
      occurredAt: occurredAt.toISOString(),
      stage: clean(error.stage, 120, 'Agency data refresh'),
      name: clean(error.name, 80, 'RefreshError'),
      message: clean(error.message ?? result.message, MAX_ERROR_LENGTH),
      kind: cleanOptional(error.kind, 40),
      status: toInteger(error.status),
      endpoint: cleanOptional(error.endpoint, 200),
      expected: cleanOptional(error.expected, 300),
      found: cleanOptional(error.found, 600),
      attempts: toInteger(error.attempts),
    });
  }

  return { recordAgencyRefreshFailure, getRecentAgencyRefreshFailure: () => recentFailure };
}

/** The text on one line, without secrets, addresses and whatever names the user. */
export function sanitizeDiagnosticText(value: unknown, fallback = 'Unknown error'): string {
  const text = hideHomeFolder(String(value ?? '').replace(CONTROL_SEQUENCES, ''))
    .replace(SECRET_HEADERS, '$1=[redacted]')
    .replace(/\s+/g, ' ')
    .trim();
  return PRIVATE_TEXTS
    .reduce((cleaned, [pattern, replacement]) => cleaned.replace(pattern, replacement), text || fallback)
    .slice(0, MAX_ERROR_LENGTH);
}

/** The user's name can hold blanks, at which the rule for paths would stop. */
function hideHomeFolder(text: string): string {
  const home = homedir();
  return home.length > 1 ? text.replaceAll(home, LOCAL_PATH) : text;
}

function clean(value: unknown, maximumLength: number, fallback?: string): string {
  return sanitizeDiagnosticText(value, fallback).slice(0, maximumLength);
}

function cleanOptional(value: unknown, maximumLength: number): string | null {
  return value === undefined || value === null || value === '' ? null : clean(value, maximumLength);
}

function toInteger(value: unknown): number | null {
  return Number.isInteger(value) ? (value as number) : null;
}
