import { type Item, type Stage, getStage } from './contributor.ts';
import { createAsset, createCells, getType, toDateText } from './records/depositphotos.ts';
import { listEntries, listItems, toMoneyText } from './records/values.ts';
import {
  CHALLENGE, draw, drawAnswer, drawInView, forMembers, type Hosts, json, LATE_ANSWERS, more, page, redirect, type Route, showOne, showPage,
  type Site, type SiteAnswer, takePage,
} from './site.ts';

const FORM = `<form method="post" action="/login.html" onkeyup="send.disabled = !email.value || !password.value">
  <input id="email" name="email"><input id="password" name="password" type="password">
  <button type="submit" id="send" disabled>Log In</button>
</form>`;

/** The form comes only when the user has chosen it over the other sign-in services. */
const showChoice = ({ speed }: Site): string => `
  <p>Subscribe, or pay one-time. News by mail: <input type="email"></p>
  <form style="visibility: hidden">Join free: <input type="email"><input type="password"></form>
  <button>Login with Another Service</button>
  <button id="withEmail">Login with
    Email</button>
  <script>
    addEventListener('load', () => setTimeout(() => {
      document.querySelector('#withEmail').onclick = event => { event.target.outerHTML = ${JSON.stringify(FORM)}; };
    }, ${100 / speed}));
  </script>`;

/** Each type has pages of another length. */
export const TYPES: Record<string, { label: string; pageSize: number }> = {
  image: { label: 'Images', pageSize: 40 },
  vector: { label: 'Vectors', pageSize: 15 },
  png: { label: 'PNG', pageSize: 40 },
  video: { label: 'Videos', pageSize: 10 },
  audio: { label: 'Audio', pageSize: 10 },
};
const LONG_PAGE = 40;
const SALES_PER_PAGE = 25;
/** The longest time for which a list can wait for its files. */
const LATE_MS = 14_000;

/** The lists of items that are not online. */
const LISTS: Record<string, Stage[]> = {
  unfinished: ['uploaded', 'incomplete'], pending: ['inReview'], rejected: ['rejected'], deactivated: [],
};

export function createDepositphotos(site: Site): Hosts {
  const members: Record<string, Route> = {
    ...LATE_ANSWERS,
    '/files.html': ({ query }) => onlineList(site, query.get('type'), 1),
    '/files/page:number.html': ({ params, query }) => onlineList(site, query.get('type'), Number(params.number)),
    '/files/getitem/:id': ({ params, headers }) => {
      return headers['x-requested-with'] === 'XMLHttpRequest' ? itemDetails(site, params.id!) : page('Edit file');
    },
    '/files/:list.html': ({ params, query }) => statusList(site, params.list!, query.get('type'), 1),
    '/files/:list/page:number.html': ({ params, query }) => {
      return statusList(site, params.list!, query.get('type'), Number(params.number));
    },
    '/sales.html': () => salesList(site, 1),
    '/sales/page:number.html': ({ params }) => salesList(site, Number(params.number)),
    '/request-earnings.html': () => {
      const balance = toMoneyText(site.contributor.getAccount('depositphotos').balance);
      return memberPage(site, 'Request earnings', `
        <p>Available to withdraw: ${drawAnswer(site, '<b>$1.23</b>', `<b>${balance}</b>`, 6000)}</p><p>Minimum: $50.00</p>`);
    },
  };
  return {
    main: {
      '/': () => page('Stock photos'),
      '/home.html': () => page('Stock photos'),
      '/login.html': ({ isSignedIn }) => {
        if (isSignedIn) return redirect('/home.html');
        return page('Log in', showChoice(site) + (site.asksFor === 'challenge' ? CHALLENGE : ''));
      },
      'POST /login.html': ({ form }) => site.signIn(form.get('email'), form.get('password'), FORM, '/'),
      ...Object.fromEntries(Object.entries(members).map(([path, route]) => [path, forMembers('/login.html', route)])),
    },
  };
}

function memberPage(site: Site, title: string, content: string): SiteAnswer {
  return page(title, more(site, createMenu(site)) + content);
}

/** Tells how many files each list has, and hides that there are none. */
function createMenu(site: Site): string {
  const links = Object.keys(LISTS).map(list => {
    const { length } = listFiles(site, list);
    return `<a href="/files/${list}.html">${list} <span${length === 0 ? ' hidden' : ''}>${length.toLocaleString('en-US')}</span></a>`;
  });
  const narrow = more(site, `<nav hidden>${links.join('\n').replace(/<span.*?<\/span>/g, '')}</nav>`);
  return `${narrow}<header>${more(site, `<span class="header__user-name"> ${site.contributor.name} </span>`)}
    <a href="/portfolio-7304412.html">My portfolio</a></header><nav>${links.join('\n')}</nav>`;
}

/** The contributor's number and the counts come late. A page past the end is the last one again. */
function onlineList(site: Site, type: string | null, number: number): SiteAnswer {
  const items = listItems(site, 'depositphotos', 'online');
  const tabs = createTabs(site, items);
  if (!site.isGenerous && type === null) {
    const content = createMenu(site) + tabs;
    return page('My files', fill(site, content.replace('7304412', 'undefined').replace(/\d[\d,]*/g, '0'), content));
  }
  const shown = items.filter(item => getType(item) === (type ?? 'image'));
  const pageSize = site.isGenerous ? LONG_PAGE : TYPES[type!]!.pageSize;
  const rows = takeUpToLast(shown, number, pageSize).items.map(item => {
    const { id, file, reviewedAt, views, downloads, earned } = item;
    const { thumbnail, revenueShare } = createAsset(site, item);
    const cells = [more(site, file.title), toDateText(reviewedAt), views, downloads, toMoneyText(earned), revenueShare];
    const kind = tellsType(site, 'list') ? ` data-type="${getType(item)}"` : '';
    return `<tr class="online-table-row" id="${id}"><td><img src="${thumbnail}"${kind}></td>
      ${cells.map(cell => `<td> ${cell}</td>`).join('')}</tr>`;
  });
  const [uncounted] = showOne(site, ['', tabs.replace(/\([^)]+\)/g, '(0)')]);
  return memberPage(site, 'My files', `${more(site, tabs) || uncounted}<table>
    ${more(site, `<tr><th>${['File', 'Title', 'Online', 'Views', 'Downloads', 'Earned', 'Share'].join('</th><th>')}</th></tr>`)}
    ${rows.join('\n')}</table>`);
}

/** What the site's edit dialog asks for. */
function itemDetails(site: Site, id: string): SiteAnswer {
  const item = site.contributor.getAccount('depositphotos').items.find(each => String(each.id) === id);
  // An empty list of records is written as a plain list.
  if (!item) return json({ data: [] });
  const { title, description, filename_orig, type, status, width, height, thumbnail: thumb } = createAsset(site, item);
  // A new file has none yet.
  const isNew = getStage(item, site.contributor.now) === 'uploaded';
  const keywords = isNew ? '' : item.file.keywords.map(name => ({ keyword_name: name }));
  const facts = { title, description, filename_orig, status, width, height, thumb, ...(tellsType(site, 'details') && { type }) };
  return json({ data: { [id]: { deposit_item_id: id, keywords, ...facts } } });
}

/**
 * Unfinished files are edited on their list. The others stand under their types: those in review late, rejected ones on pages.
 * The first file is there before the types are.
 */
function statusList(site: Site, list: string, type: string | null, number: number): SiteAnswer {
  if (!LISTS[list]) return { ...page('Not found'), status: 404 };
  const files = listFiles(site, list);
  const tabs = list === 'unfinished' ? '' : createTabs(site, files);
  if (tabs && type === null) {
    return memberPage(site, list, `<img class="itemeditor__thumb" data-id="${files[0]?.id ?? ''}">${draw(site, tabs, 1000)}`);
  }
  const ofType = files.filter(item => type === null || getType(item) === type);
  const size = list === 'rejected' && !site.isGenerous ? Math.ceil(ofType.length / 3) || 1 : LONG_PAGE;
  const pageCount = Math.ceil(ofType.length / size);
  return showPage(site, number, pageCount, shownNumber => {
    const rows = takePage(ofType, shownNumber, size).items.map(({ id }) => {
      return list === 'unfinished'
        ? `<div class="itemeditor"><img class="itemeditor__thumb" data-id="${id}"></div>`
        : `<table><tr class="dp-item" id="${id}"><td>${id}</td></tr></table>`;
    });
    const others = Array.from({ length: pageCount + 1 }, (_, index) => index + 1)
      .filter(other => site.isGenerous || other === shownNumber + 1);
    const pager = others.map(other => {
      const address = `/files/${list}/page${other}.html${type ? `?type=${type}` : ''}`;
      return `<a data-page="${other}" aria-disabled="${other > pageCount}" href="${address}">${other}</a>`;
    });
    const content = rows.join('\n') + pager.join('\n');
    return memberPage(site, list, list === 'pending' ? drawAnswer(site, '', content, site.isGenerous ? 0 : LATE_MS) : tabs + content);
  });
}

/** An empty list has one page only. Until the site has answered, a row without a sale holds the place, or all are there but the latest. */
function salesList(site: Site, number: number): SiteAnswer {
  const { items } = takeUpToLast(listEntries(site, 'depositphotos'), number, SALES_PER_PAGE);
  if (items.length === 0 && number > 1) return memberPage(site, 'Sales', '');
  const rows = items.map(entry => `<tr>${createCells(entry).map(cell => `<td>\n  ${cell} </td>`).join('')}</tr>`);
  const [known] = showOne(site, [[`<tr>${'<td></td>'.repeat(9)}</tr>`], rows.slice(1)]);
  const loading = known!.map(row => row.replaceAll('<td>', '<td class="loading">'));
  const [before, table] = [loading, rows].map(shown => `<table>
    ${more(site, `<tr><th></th><th>File ID</th><th>File</th><th>Date</th><th>Size</th><th>Method</th><th>Before tax</th>
      <th>Tax</th><th>Net</th></tr>`)}
    ${shown.join('\n')}</table>`);
  // Columns that stay in place are a second table over the first.
  const fixed = more(site, `<div style="position: absolute; top: 0">${table}</div>`);
  const [list] = showOne(site, [`<div style="position: relative">${table}${fixed}</div>`, drawInView(rows.map(row => `<table>${row}</table>`), 15)]);
  return memberPage(site, 'Sales', drawAnswer(site, before!, items.length > 0 ? list! : table!, 1500));
}

/** Scripts put the content in the place of what the page shows first. */
function fill(site: Site, first: string, content: string): string {
  return `<div id="first">${first}</div>${draw(site, `${content}<script>first.remove();</script>`, 1000)}`;
}

/** That for pictures is always there. */
function createTabs(site: Site, items: Item[]): string {
  const [unit] = showOne(site, ['', ' files']);
  return Object.entries(TYPES).map(([type, { label }]) => {
    const count = items.filter(item => getType(item) === type).length;
    const tab = `<a href="?type=${type}">${label} (${count.toLocaleString('en-US')}${unit})</a>`;
    return count > 0 || type === 'image' ? tab : more(site, tab);
  }).join('\n');
}

/** Where the site tells what kind of file it is. */
function tellsType(site: Site, place: 'list' | 'details'): boolean {
  return showOne(site, ['list', 'details']).includes(place);
}

function takeUpToLast<Entry>(entries: Entry[], number: number, size: number) {
  return takePage(entries, Math.min(number, Math.max(1, Math.ceil(entries.length / size))), size);
}

function listFiles({ contributor: { now, getAccount } }: Site, list: string): Item[] {
  return getAccount('depositphotos').items.filter(item => LISTS[list]!.includes(getStage(item, now)));
}
