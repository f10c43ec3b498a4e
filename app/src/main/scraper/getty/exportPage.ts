import { info } from '../../../platform/logger.ts';
import type { Clock } from '../../common/clock.ts';
import { inPage, lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { createStructureError, repeatAttempt, requireSitePage } from '../pages/site.ts';
import { createConnectionError, SessionError } from '../pages/siteError.ts';
import { openAccountPage } from './accountManagement.ts';
import { accountSite } from './sites.ts';

/** The page on which a contributor chooses a month and gets its statement as a table. */

export type Channel = 'standard' | 'connect';

export interface StatementName {
  /** YYYY-MM. */
  month: string;
  channel: Channel;
  contractId: string;
}

/** The values of the form's lists. */
export type ExportForm = NonNullable<ReturnType<typeof readForm>>;
export type ExportState = NonNullable<ReturnType<typeof readExportState>>;

const FORM_ID = 'royaltiesExportForm';
/** The form can offer only this year, or nothing, until its lists come. A year that comes too late would never be read. */
const SHORT_LISTS_SETTLED_MS = 5000;
const STATEMENT_TIMEOUT_MS = 120_000;
const EXPORT_FORMATS: Record<Channel, string> = { standard: 'tsv', connect: 'ctsv' };
/** How every statement begins. */
const STATEMENT_HEADER = /^\uFEFF?Name\tContact ID\tContract ID/;
/** A table with tabs or other separators, a PDF or a spreadsheet. A page can have tabs, too. */
const OTHER_FORM = /^\s*([^<\s][^\r\n]*(\t|Contact ID\W+Contract ID)|%PDF|PK)/;

/** Null when the site has no statement yet. That is a failure, unless the account `mayHaveNone`, and so is a single year without months. */
export async function openExportPage(
  scrapeWindow: ScrapePage, address: string, { mayHaveNone, clock }: { mayHaveNone: boolean; clock: Clock },
): Promise<ExportState | null> {
  const getSettledMs = (form: ExportForm): number | null => {
    const { years, latestMonth } = readExportState(form) ?? { years: [], latestMonth: null };
    if (years.length > 1 && latestMonth) return 0;
    const hasNone = mayHaveNone && form.reportTypes.some(Boolean) && (years.length > 0 || !form.years.some(Boolean));
    return hasNone || years.length > 1 || latestMonth ? SHORT_LISTS_SETTLED_MS : null;
  };
  const form = await openAccountPage(scrapeWindow, {
    step: 'royalty export',
    address,
    find: () => lookInPage(scrapeWindow, readForm, FORM_ID),
    getSettledMs,
    failure: 'Getty royalty export configuration could not be read.',
    clock,
  });
  return readExportState(form);
}

/**
 * The years, the number of the last month whose statement is out, also when nothing was sold in it, and the contracts, each with statements
 * of its own. Null when a list is empty. Only that of the months can be: then `latestMonth` is null, as when they are those of an older year.
 */
export function readExportState(form: ExportForm) {
  const toNumbers = (values: string[]): number[] => values.filter(value => /^\d+$/.test(value)).map(Number);
  const years = toNumbers(form.years);
  const months = toNumbers(form.months).filter(month => month >= 1 && month <= 12);
  const [selectedYear] = toNumbers([form.selectedYear]);
  const areMonthsRead = months.length > 0 || form.months.every(value => Number(value) === 0);
  const isFilled = form.reportTypes.some(Boolean) && years.length > 0 && areMonthsRead;
  if (!isFilled || !selectedYear) return null;
  const latestMonth = months.length > 0 && selectedYear === Math.max(...years) ? selectedYear * 12 + Math.max(...months) - 1 : null;
  // The choice of all contracts has no value. Without a contract, it is the only one.
  const contractIds = form.contractIds.filter(Boolean);
  return { years, latestMonth, contractIds: contractIds.length > 0 ? contractIds : [''] };
}

/** The statement as a table in text. Empty when the site has none, or shows a page instead, which most likely means the same. */
export async function downloadStatement(
  scrapeWindow: ScrapePage, { month, channel, contractId }: StatementName, clock: Clock,
): Promise<string> {
  const step = `${channel} statement ${month}`;
  info(`[getty] Retrieving ${step}`);
  const fields = {
    reportTypes: 'monthly',
    Years: month.slice(0, 4),
    Months: month.slice(5),
    contractId,
    exportFormat: EXPORT_FORMATS[channel],
    exportIStockHistory: 'false',
  };
  return repeatAttempt(accountSite, { step, clock }, async () => {
    const answer = await inPage(scrapeWindow, sendForm, FORM_ID, fields, STATEMENT_TIMEOUT_MS);
    if (answer.failure) throw createConnectionError(accountSite.name, answer.failure);
    return readAnswer(answer, step);
  });
}

/**
 * A lost session and a changed table must not pass for a month without a statement. Any other page does, wherever it is: an excuse can
 * look the same, so such months are asked for once more. Where the form's own page `hasPasswordField`, such a field tells nothing.
 */
export function readAnswer(
  { status, address, text, hasPasswordField }: Omit<Awaited<ReturnType<typeof sendForm>>, 'failure'>, step: string,
): string {
  if (status === 404) return '';
  const isSignIn = status === 401 || /login|sign-?in/i.test(new URL(address).pathname)
    || (!hasPasswordField && /<input[^<>]+type=["']?password/i.test(text));
  if (isSignIn) throw new SessionError(accountSite.name, step);
  requireSitePage(accountSite, step, new URL(accountSite.origin), { status, address, isBotCheck: false });
  if (STATEMENT_HEADER.test(text)) return text;
  if (OTHER_FORM.test(text)) throw createStructureError(accountSite, step);
  return '';
}

/** Runs in the page, as the one below. */
function readForm(_page: PageTools, formId: string) {
  const find = (id: string) => document.getElementById(id) as HTMLSelectElement | null;
  const [types, years, months, contracts] = ['reportTypes', 'statementYear', 'statementMonth', 'contractId'].map(find);
  if (!find(formId) || !types || !years || !months || !contracts || !find('exportFormat')) return null;
  const getValues = (list: HTMLSelectElement) => Array.from(list.options, option => option.value);
  return {
    reportTypes: getValues(types),
    years: getValues(years),
    months: getValues(months),
    contractIds: getValues(contracts),
    selectedYear: years.value,
  };
}

/**
 * As the page itself sends it. What else the form holds, its token too, stays in the page. `failure` tells why no answer arrived,
 * as the browser names such failures of a load.
 */
async function sendForm(page: PageTools, formId: string, fields: Record<string, string>, timeoutMs: number) {
  const form = document.getElementById(formId) as HTMLFormElement | null;
  if (!form) throw new Error('Getty royalties export form was not found.');
  const body = new URLSearchParams(new FormData(form) as unknown as Record<string, string>);
  for (const [name, value] of Object.entries(fields)) body.set(name, value);
  const target = new URL(form.getAttribute('action') ?? '', location.href);
  try {
    const response = await fetch(target, {
      method: 'POST', credentials: 'include', body, signal: AbortSignal.timeout(timeoutMs),
    });
    const { status, url: address } = response;
    const hasPasswordField = document.querySelector('input[type=password]') !== null;
    return { failure: null, status, address, text: await response.text(), hasPasswordField };
  } catch (error) {
    // From the form's own address, the site then leads away, too.
    const isLedAway = await page.isLedAway(location.href);
    return { failure: isLedAway ? null : page.nameFailure(error), status: 0, address: 'about:blank', text: '' };
  }
}
