import { createStatementRow, getStatementYears, listStatementEntries } from './records/pond5.ts';
import { more, page, redirect, type Route, showOne, type Site, type SiteAnswer } from './site.ts';

const STATEMENTS = '/ajax/user-account/financials-sales-csv';
const YEARS_DELAY_MS = 400;

export function createStatementPages(site: Site): Record<string, Route> {
  return {
    '/my-financials': () => financials(site),
    [`${STATEMENTS}/:year/:month`]: ({ params }) => statement(site, Number(params.year), params.month!),
  };
}

/** The years come one after another when the page has already loaded, with those in which nothing was sold. */
function financials(site: Site): SiteAnswer {
  const { now, getAccount } = site.contributor;
  const times = [now, ...getAccount('pond5').items.map(({ uploadedAt }) => uploadedAt)];
  const years = [...new Set([
    ...times.map(time => new Date(time).getUTCFullYear()),
    ...listStatementEntries(site).flatMap(entry => getStatementYears(site, entry)),
  ])].sort((a, b) => b - a);
  const months = Array.from({ length: 13 }, (_, month) => `<option value="${month}">${month || 'All months'}</option>`);
  return page('My financials', `
    ${more(site, '<select><option value="2001">Season 2001</option></select>')}
    <div class="js-accountPageContent">
      ${more(site, '<select name="currency"><option value="EUR">Euro</option><option value="USD">US dollar</option></select>')}
      <form action="${STATEMENTS}/">
        ${more(site, `<select name="month">${months.join('')}</select>`)}<select name="year"></select>
      </form>
    </div>
    <script>
      ${JSON.stringify(years)}.forEach((year, index) => {
        const delay = (index + 1) * ${YEARS_DELAY_MS / site.speed};
        setTimeout(() => document.querySelector('[name=year]').add(new Option(year, ' ' + year)), delay);
      });
    </script>`);
}

/** Whole years have the month 0, or 00 in some years. The site has no statement of months to come, nor of years without sales. */
function statement(site: Site, year: number, month: string): SiteAnswer {
  const wholeYear = year % 4 === 0 ? '00' : '0';
  const isWhole = month === wholeYear;
  const isToCome = Date.UTC(year, Number(month) - 1) > site.contributor.now;
  if (isToCome) return { ...page('No such statement'), status: 404 };
  if (!isWhole && Number(month) === 0) return page('No such statement');
  const entries = listStatementEntries(site).filter(entry => getStatementYears(site, entry).includes(year));
  if (entries.length === 0) {
    const answers = [{ body: '' }, page('No such statement'), redirect('/'), { ...page('Sorry'), status: 500 }];
    return Date.UTC(year + 1) > site.contributor.now ? showOne(site, answers)[0]! : answers[0]!;
  }
  const rows = entries.filter(({ time }) => isWhole || new Date(time).getUTCMonth() === Number(month) - 1)
    .map(entry => createStatementRow(entry, year));
  return { headers: { 'content-type': 'text/csv; charset=utf-8' }, body: createCsv(rows, year) };
}

/** The order of the columns and the line ends change from year to year. */
function createCsv(rows: Record<string, string>[], year: number): string {
  const columns = ['receipt_id', 'created', 'receipt_type', 'item_id', 'file_name', 'item_title', 'your_payout'];
  const known = [...new Set([...columns, ...rows.flatMap(Object.keys)])];
  const order = year % 2 === 0 ? known.toReversed() : known;
  const lineEnd = year % 2 === 0 ? '\r\n' : '\n';
  const lines = rows.map(row => order.map(column => quote(row[column] ?? '')).join(','));
  // The site writes an empty row behind the last one.
  const all = [order.join(', '), ...lines, order.map(() => '').join(',')];
  return `\ufeff\ufeff${all.join(lineEnd)}${lineEnd}`;
}

function quote(cell: string): string {
  return /[",\n]/.test(cell) ? `"${cell.replaceAll('"', '""')}"` : cell;
}
