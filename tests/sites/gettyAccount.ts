import { randomUUID } from 'node:crypto';

import {
  type Channel, CONTRACTS, PRIVATE_TEXTS, createGettyRecords, createStatement, getLatestStatementMonth, listPublicItems,
} from './records/getty.ts';
import { json, LATE_ANSWERS, leadOn, more, page, redirect, type Route, showOne, type Site, type SiteAnswer, type SiteRequest } from './site.ts';

const SESSION_MS = 8 * 60 * 60 * 1000;
const CHANNELS: Record<string, Channel> = { tsv: 'standard', ctsv: 'connect' };
/** Hidden in the site's pages until the contributor changes something. */
const PASSWORD_DIALOG = '<dialog><input name="CurrentPassword" type="password"></dialog>';
const STATEMENT_FIELDS = {
  __RequestVerificationToken: PRIVATE_TEXTS.token, reportTypes: 'monthly', exportIStockHistory: 'false',
};

/**
 * The site with the contributor's details and statements. Its sessions are its own: they come from a link on the
 * contributor site and end soon.
 */
export function createGettyAccountPages(
  site: Site,
): { accountManagement: Record<string, Route>; identity: Record<string, Route>; openAccount: Route } {
  const origin = site.getOrigin('accountManagement');
  const contributorPage = `${site.getOrigin('contributor')}/`;
  const tickets = new Set<string>();
  const sessionEnds = new Map<string, number>();

  function hasSession({ headers, isSignedIn }: SiteRequest): boolean {
    const session = /account=([\w-]+)/.exec(headers.cookie as string)?.[1];
    return isSignedIn && (sessionEnds.get(session ?? '') ?? 0) > site.contributor.now;
  }

  /** Visitors without a session go back to where they can get one, to a page that sends them there, or so does the page itself. */
  const forHandedOver = (route: Route): Route => request => {
    if (hasSession(request)) return route(request);
    const leave = `fetch('/late/${4000 / site.speed}').then(() => location.assign('${contributorPage}'))`;
    const [answer] = showOne(site, [
      redirect(`${site.getOrigin('identity')}/`), redirect(contributorPage),
      request.method === 'POST' ? { ...json({ error: 'Unauthorized' }), status: 401 } : page('Your account', `<script>${leave}</script>`),
    ]);
    return answer!;
  };

  return {
    openAccount: () => {
      const ticket = randomUUID();
      tickets.add(ticket);
      return redirect(`${origin}/sso?ticket=${ticket}`);
    },
    identity: {
      '/': () => leadOn(site, `${contributorPage}sign-in`),
    },
    accountManagement: {
      ...LATE_ANSWERS,
      '/': () => page('Your account'),
      '/sso': ({ query }) => {
        // Only who stays until the page leads on gets a session.
        const [isSlow] = showOne(site, [false, !query.has('go')]);
        if (isSlow) return page('One moment', `<script>fetch('/late/${4000 / site.speed}').then(() => location.replace(location + '&go'))</script>`);
        if (!tickets.delete(query.get('ticket')!)) return redirect(contributorPage);
        const session = randomUUID();
        sessionEnds.set(session, site.contributor.now + SESSION_MS);
        return redirect('/Account', { 'set-cookie': `account=${session}; Path=/; HttpOnly` });
      },
      '/Account': forHandedOver(() => page('Your account')),
      '/Account/Login': () => page('Log in'),
      '/Account/Profile': forHandedOver(() => profile(site)),
      '/Error': () => page('Something went wrong'),
      '/Reports/None': () => page('No royalties', PASSWORD_DIALOG),
      '/Reports/Export': forHandedOver(() => exportPage(site)),
      'POST /Reports/Royalties': forHandedOver(request => statement(site, request)),
    },
  };
}

/** The form is there before its values. */
function profile(site: Site): SiteAnswer {
  const { accountSummary } = createGettyRecords(site);
  const contentTypes = accountSummary.contentTypes as Record<string, string | number | null>[];
  const rows = contentTypes.map(type => [
    type.sourceContentType, type.joinDate, type.exclusivity, type.yearToDateDownloads?.toLocaleString('nl') ?? '',
    type.sourceRoyaltyRate,
  ]);
  const value = `value="${accountSummary.contributorId}"`;
  const [field] = showOne(site, [
    `<form><input id="Details_VendorId" ${value}></form>`, `<form><input name="Details.VendorId" ${value}></form>`,
    `<input name="Account.VendorId" ${value}><form action="/Account/Profile"></form>`,
  ]);
  // A new contributor can have none before the first item is public.
  const hasPortfolio = listPublicItems(site).length > 0 || showOne(site, [true, false])[0];
  return page('Profile', `
    <main class="content"></main>
    <script>{
      const content = ${JSON.stringify(`
          ${field}
          <input type="hidden" name="__RequestVerificationToken" value="${PRIVATE_TEXTS.token}">
          <input name="Details.LegalName" value="${PRIVATE_TEXTS.legalName}">
          <input name="Details.Email" value="${PRIVATE_TEXTS.email}">
          ${more(site, `<input id="Details_ProfileAttributes_PortfolioName" value="${accountSummary.contributorName}">
            <a href="${site.getOrigin('public')}/blog/portfolio/tips">Tips</a>`)}
          ${hasPortfolio ? `<a href="${accountSummary.publicProfileUrl!.replace('/portfolio/', '/es/portfolio/')}">Portfolio</a>` : ''}
          ${more(site, `<table class="table table-striped">
            <tbody><tr><td colspan="5">2026</td></tr>${rows.map(createTableRow).join('')}</tbody>
          </table>`)}`)};
      const show = text => { document.querySelector('main').innerHTML = text; };
      show(content.replace(/(?<=value="|\\/portfolio\\/)[^"]*/g, ''));
      fetch('/late/${4000 / site.speed}').then(() => show(content));
    }</script>`);
}

/** The lists of the form offer only this year until the site has answered, and then months without a royalty, too, or those of the first year. */
function exportPage(site: Site): SiteAnswer {
  const [year, month] = getLatestStatementMonth(site).split('-').map(Number) as [number, number];
  const { now, getAccount } = site.contributor;
  const firstYear = new Date(getAccount('getty').items.at(-1)?.uploadedAt ?? now).getUTCFullYear();
  const years = Array.from({ length: year - firstYear + 1 }, (_, index) => year - index);
  const [chosenYear] = showOne(site, [year, firstYear]);
  const months = Array.from({ length: chosenYear === year ? month : 12 }, (_, index) => index + 1);
  const lists = {
    reportTypes: ['monthly', ...(site.isGenerous ? ['yearly'] : [])],
    statementYear: chosenYear === year ? years : years.toReversed(), statementMonth: [...(site.isGenerous ? [0] : []), ...months],
    contractId: [...(site.isGenerous ? [''] : []), ...Object.values(CONTRACTS)],
  };
  return page('Export', `${PASSWORD_DIALOG}
    <form id="royaltiesExportForm" method="post" action="/Reports/Royalties">
      <input type="hidden" name="__RequestVerificationToken" value="${PRIVATE_TEXTS.token}">
      <select id="reportTypes" name="reportTypes"><option>monthly</option></select>
      <select id="statementYear" name="Years"><option>${new Date(now).getUTCFullYear()}</option></select>
      <select id="statementMonth" name="Months"><option>12</option></select>
      <select id="contractId" name="contractId"></select> <input id="exportFormat" name="exportFormat" value="pdf">
    </form>
    <script>
      fetch('/late/${4000 / site.speed}').then(() => {
        for (const [id, values] of Object.entries(${JSON.stringify(lists)})) {
          document.getElementById(id).replaceChildren(...values.map(value => new Option(value || 'All', value)));
        }
      });
    </script>`);
}

/** A statement as text. Where a month has none, it is not found, or a page comes instead, which can be that of the form or a third one. */
function statement(site: Site, { form }: SiteRequest): SiteAnswer {
  const isComplete = Object.entries(STATEMENT_FIELDS).every(([name, value]) => form.get(name) === value);
  const channel = CHANNELS[form.get('exportFormat')!];
  if (!isComplete || !channel) return { ...page('Bad request'), status: 400 };
  const rows = createStatement(site, `${form.get('Years')}-${form.get('Months')}`, channel, form.get('contractId')!);
  if (!rows) {
    return showOne(site, [
      { ...page('Not found'), status: 404 }, page('No royalties in this month', PASSWORD_DIALOG),
      ...['Export', 'None'].map(target => redirect(`/Reports/${target}?of=${form.get('Years')}-${form.get('Months')}-${channel}`)),
    ])[0]!;
  }
  const lines = rows.map(({ 'Contact ID': contact, 'Contract ID': contract, ...row }) => ({
    Name: PRIVATE_TEXTS.legalName, 'Contact ID': contact!, 'Contract ID': contract!,
    'Contract Name': `"${PRIVATE_TEXTS.contractName}"`, ...row,
  }));
  const cells = [Object.keys(lines[0]!), ...lines.map(line => Object.values(line))];
  const body = `\uFEFF${cells.map(line => line.join('\t')).join('\r\n')}\r\n`;
  return { headers: { 'content-type': 'text/tab-separated-values' }, body };
}

function createTableRow(cells: unknown[]): string {
  return `<tr>${cells.map(cell => `<td> ${cell} </td>`).join('')}</tr>`;
}
