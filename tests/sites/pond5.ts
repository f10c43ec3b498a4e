import { setTimeout as sleep } from 'node:timers/promises';

import { createStatementPages } from './pond5Statements.ts';
import { createUploadsPages } from './pond5Uploads.ts';
import { createPond5Records } from './records/pond5.ts';
import { createSearchPages } from './search.ts';
import {
  CHALLENGE, CODE_FORM, draw, drawAnswer, drawFromFrame, forMembers, type Hosts, json, LATE_ANSWERS, more, page, redirect, type Route, showOne,
  type Site, type SiteAnswer, WRONG_DETAILS,
} from './site.ts';

/** The dialog lies over the site's pages. Its fields are in no form, and its tabs have a "Log In" too. */
const DIALOG = `
  <input id="headerSearch" type="text" placeholder="Search">
  <p>Subscribe, or pay one-time. News by mail: <input type="email"></p>
  <button id="open">Log In</button>
  <div class="LoginModal" hidden>
    <div class="LoginModal-switchTabs"><button>Log In</button><button>Sign Up</button></div>
    <div id="message"></div>
    <div id="fields">
      <input id="inputLoginModalLogin" placeholder="Email or Username"><input type="password" placeholder="Password">
      <button class="LoginModal-mainButton" disabled>Log In</button>
    </div>
  </div>
  <script>
    const [dialog, message, fields] = ['.LoginModal', '#message', '#fields'].map(each => document.querySelector(each));
    document.querySelector('#open').onclick = () => { dialog.hidden = false; };
    const button = document.querySelector('.LoginModal-mainButton');
    fields.oninput = () => setTimeout(() => { button.disabled = [...fields.querySelectorAll('input')].some(field => !field.value); });
    button.onclick = async () => {
      const [username, password] = [...fields.querySelectorAll('input')].map(field => field.value);
      const answer = await fetch('/login', { method: 'POST', body: new URLSearchParams({ username, password }) });
      const { next, text, isFormOver } = await answer.json();
      if (next) location = next;
      else message.innerHTML = text;
      if (isFormOver) fields.remove();
    };
  </script>`;

export function createPond5(site: Site): Hosts {
  const members: Record<string, Route> = {
    '/my-recent-sales': () => dashboard(site),
    '/my-statistics': () => statistics(site),
    ...LATE_ANSWERS,
    '/ajax/user-account/statistics/:period': ({ params }) => (
      sleep((params.period === 'all' ? 0 : 8000) / site.speed, json(listFigures(site, params.period!)))),
    ...createUploadsPages(site),
    ...createStatementPages(site),
  };
  return {
    main: {
      '/': () => page('Stock footage', site.asksFor === 'challenge' ? DIALOG + CHALLENGE : DIALOG),
      'POST /login': ({ form }) => {
        if (!site.accepts(form.get('username'), form.get('password'))) return json({ text: WRONG_DETAILS });
        if (site.asksFor === 'code') return json({ text: CODE_FORM, isFormOver: true });
        const answer = json({ next: '/null' });
        return { ...answer, headers: { ...answer.headers, ...site.openSession() } };
      },
      '/null': () => ({ ...page('Not found'), status: 404 }),
      '/login': () => redirect('/'),
      '/artist/:name': ({ path }) => redirect(`${site.getOrigin('es')}/es${path}`),
      ...createSearchPages(site, 'pond5'),
      ...Object.fromEntries(Object.entries(members).map(([path, route]) => [path, forMembers('/', route)])),
    },
    /** For buyers from another country. */
    es: { '/es/artist/:name': () => profile(site) },
  };
}

/** The balances are zero until they come one by one, the total long after the page has loaded. */
function dashboard(site: Site): SiteAnswer {
  const { accountSummary: account } = createPond5Records(site);
  const address = account.publicProfileUrl!;
  const hasProfile = account.portfolioText !== 'All(0)';
  const [profileLink] = showOne(site, [
    `<a class="UserHero-profileLink" href="${new URL(address).pathname}">Profile</a>`,
    hasProfile ? `<meta itemprop="url" content="${address}">` : '',
  ]);
  const balance = (name: string, amount: unknown, ms: number): string => {
    const [before, after] = ['€0.00', amount].map(text => `<p class="Arrange">
      <i class="Arrange-sizeFill">${name}</i><b class="Arrange-right"> ${text} </b></p>`);
    return (site.isGenerous ? drawAnswer : drawFromFrame)(site, before!, after!, ms);
  };
  return page('My recent sales', `
    ${more(site, `<script>const P5 = ${JSON.stringify({ _userId: account.contributorId, _u: account.contributorName })};</script>`)}
    <div class="UserHero">${profileLink}${more(site, '<b class="UserHero-username">Ada</b>')}</div>
    <div class="js-accountPageContent">
      <div hidden><p class="Arrange"><i class="Arrange-sizeFill">Total</i><b class="Arrange-right">€0.00</b></p></div>
      ${balance('Pending', '€12.00', 300)}
      ${balance(' TOTAL ', account.availableEarnings, 6000)}
      ${more(site, balance('Total paid', '€1,234.00', 6300))}
    </div>`);
}

/**
 * Shows the last days' figures until another period is chosen, whose figures come a while later, one after another. The page asks for
 * both: what comes last is shown.
 */
function statistics(site: Site): SiteAnswer {
  if (!site.isGenerous) {
    const periods = '<select data-placeholder="Select period"><option value="all">All</option></select>';
    return showOne(site, [page('My statistics', draw(site, periods, 500)), redirect('/')])[0]!;
  }
  const periods = Object.entries({ 7: 'Last 7 days', 30: 'Last 30 days', all: 'All time' });
  const cards = Object.entries(listFigures(site, '7')).map(([name, value]) => `<section class="Grid-cell u-spacing20px">
    <p class="u-textUpperCase">${name}</p><p class="u-text26px"> ${value} </p>
  </section>`).join('');
  // Those for narrow windows count up only when somebody sees them.
  return page('My statistics', `
    <div></div>
    <aside hidden>${cards}</aside><main>${cards}</main>
    <script>
      const figures = document.querySelectorAll('main .u-text26px');
      const ask = async period => Object.values(await (await fetch('/ajax/user-account/statistics/' + period)).json());
      ask('7').then(values => values.forEach((value, index) => { figures[index].textContent = value; }));
      const drawPeriods = chosen => {
        document.querySelector('div').innerHTML = '<select data-placeholder="Select period">'
          + '${periods.map(([value, text]) => `<option value="${value}">${text}</option>`).join('')}</select>';
        document.querySelector('select').value = chosen;
      };
      setTimeout(() => {
        drawPeriods('7');
        document.querySelector('div').onchange = async ({ target }) => {
          for (const figure of figures) figure.textContent = '-';
          const values = await ask(target.value);
          drawPeriods(target.value);
          values.forEach((value, index) => {
            setTimeout(() => { figures[index].textContent = value; }, (4 + index) * ${700 / site.speed});
          });
        };
      }, ${500 / site.speed});
    </script>`);
}

function listFigures(site: Site, period: string): Record<string, string> {
  const { accountSummary: account } = createPond5Records(site);
  const figures = {
    'Total sales': '€0.00',
    SALES: account.lifetimeEarnings,
    Downloads: account.lifetimeDownloads,
    'Item page views': account.lifetimeItemPageViews!.toLocaleString('en-US'),
    'Artist Page Views': account.lifetimeArtistPageViews!.toLocaleString('en-US'),
  };
  const entries = Object.entries(figures).map(([name, value]) => [name, period === 'all' ? String(value) : '3']);
  return Object.fromEntries(entries);
}

/** The counts stand in the page's record about its author, or where people can see them. Before a file is online, there is no such page. */
function profile(site: Site): SiteAnswer {
  const { total, photos, videos, music } = createPond5Records(site).portfolio;
  if (total === 0) return { ...page('Not found'), status: 404 };
  const counts = Object.entries({
    Photos: photos, Videos: videos!.toLocaleString('en-US'), ...(site.isGenerous && { 'Music Tracks': music }),
  }).map(([name, value]) => ({ name, value }));
  const places = showOne(site, ['record', 'text']);
  const author = { additionalProperty: [{ name: 'Followers', value: 12 }, ...(places.includes('record') ? counts : [])] };
  return page('Ada Example', `
    ${more(site, '<script type="application/ld+json">{"@type":"BreadcrumbList"}</script>')}
    <script type="application/ld+json">${JSON.stringify({ '@type': 'ProfilePage', author })}</script>
    ${places.includes('text') ? counts.map(({ name, value }) => `<b data-qa="artist-page-count-${name}">${value}</b>`).join('') : ''}`);
}
