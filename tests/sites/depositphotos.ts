import { type Item, type Stage, getStage } from './contributor.ts';
import { createAsset, createCells, getType, toDateText } from './records/depositphotos.ts';
import { listEntries, listItems, toMoneyText } from './records/values.ts';
import {
  CHALLENGE, forMembers, type Hosts, json, page, redirect, type Route, type Site, type SiteAnswer, takePage,
} from './site.ts';

const FORM = `<form method="post" action="/login.html">
  <input id="email" name="email"><input id="password" name="password" type="password">
  <button type="submit">Log In</button>
</form>`;

/** The form comes only when the user has chosen it over the other sign-in services. */
const CHOICE = `
  <button>Login with Another Service</button>
  <button id="withEmail">Login with Email</button>
  <script>
    document.querySelector('#withEmail').onclick = event => { event.target.outerHTML = ${JSON.stringify(FORM)}; };
  </script>`;

const ITEMS_PER_PAGE = 40;
const SALES_PER_PAGE = 25;

const TYPES = { image: 'Images', vector: 'Vectors', png: 'PNG', video: 'Videos', audio: 'Audio' };

/** The lists of items that are not online. */
const LISTS: Record<string, Stage[]> = {
  unfinished: ['uploaded', 'incomplete'], pending: ['inReview'], rejected: ['rejected'], deactivated: [],
};

export function createDepositphotos(site: Site): Hosts {
  const members: Record<string, Route> = {
    '/files.html': ({ query }) => onlineList(site, query.get('type'), 1),
    '/files/page:number.html': ({ params, query }) => onlineList(site, query.get('type'), Number(params.number)),
    '/files/getitem/:id': ({ params, headers }) => {
      return headers['x-requested-with'] === 'XMLHttpRequest' ? itemDetails(site, params.id!) : page('Edit file');
    },
    '/files/:list.html': ({ params, query }) => {
      return statusList(site, params.list!, query.get('type'), Number(query.get('page') ?? 1));
    },
    '/sales.html': () => salesList(site, 1),
    '/sales/page:number.html': ({ params }) => salesList(site, Number(params.number)),
    '/request-earnings.html': () => {
      const balance = toMoneyText(site.contributor.getAccount('depositphotos').balance);
      return memberPage(site, 'Request earnings', `<p>Minimum: $50.00</p><p>Available to withdraw: <b>${balance}</b></p>`);
    },
  };
  return {
    main: {
      '/': () => page('Stock photos'),
      '/home.html': () => page('Stock photos'),
      '/login.html': ({ isSignedIn }) => {
        if (isSignedIn) return redirect('/home.html');
        return page('Log in', site.asksFor === 'challenge' ? CHOICE + CHALLENGE : CHOICE);
      },
      'POST /login.html': ({ form }) => site.signIn(form.get('email'), form.get('password'), FORM, '/'),
      ...Object.fromEntries(Object.entries(members).map(([path, route]) => [path, forMembers('/login.html', route)])),
    },
  };
}

/** Every page of an account has its menu, with the number of files on each list. */
function memberPage(site: Site, title: string, content: string): SiteAnswer {
  const links = Object.keys(LISTS).map(list => {
    return `<a href="/files/${list}.html">${list} <span>${listFiles(site, list).length.toLocaleString('en-US')}</span></a>`;
  });
  return page(title, `
    <header><span class="header__user-name"> ${site.contributor.name} </span>
      <a href="/portfolio-7304412.html">My portfolio</a></header>
    <nav>${links.join('\n')}</nav>${content}`);
}

/** A page past the end is the last one again. */
function onlineList(site: Site, type: string | null, number: number): SiteAnswer {
  const items = listItems(site, 'depositphotos', 'online');
  const shown = items.filter(item => getType(item) === (type ?? 'image'));
  const rows = takeUpToLast(shown, number, ITEMS_PER_PAGE).items.map(item => {
    const { id, file, reviewedAt, views, downloads, earned } = item;
    const { thumbnail, revenueShare } = createAsset(site, item);
    const cells = [file.title, toDateText(reviewedAt), views, downloads, toMoneyText(earned), revenueShare];
    return `<tr class="online-table-row" id="${id}"><td><img src="${thumbnail}" data-type="${getType(item)}"></td>
      ${cells.map(cell => `<td> ${cell}</td>`).join('')}</tr>`;
  });
  return memberPage(site, 'My files', `${createTabs(items)}<table>
    <tr><th>File</th><th>Title</th><th>Online</th><th>Views</th><th>Downloads</th><th>Earned</th><th>Share</th></tr>
    ${rows.join('\n')}</table>`);
}

/** What the site's edit dialog asks for. */
function itemDetails(site: Site, id: string): SiteAnswer {
  const item = site.contributor.getAccount('depositphotos').items.find(each => String(each.id) === id);
  // An empty list of records is written as a plain list.
  if (!item) return json({ data: [] });
  const { title, description, filename_orig, type, status, width, height, thumbnail: thumb } = createAsset(site, item);
  const keywords = item.file.keywords.map((name, index) => ({ keyword_id: index + 1, keyword_name: name }));
  const facts = { title, description, filename_orig, type, status, width, height, thumb };
  return json({ data: { [id]: { deposit_item_id: id, is_editorial: 'no', keywords, ...facts } } });
}

/** Unfinished files are edited on their list, and those in review stand under their types. */
function statusList(site: Site, list: string, type: string | null, number: number): SiteAnswer {
  if (!LISTS[list]) return { ...page('Not found'), status: 404 };
  const files = listFiles(site, list);
  if (list === 'pending' && type === null) return memberPage(site, list, createTabs(files));
  const ofType = files.filter(item => !type || getType(item) === type);
  const { items, pages } = takePage(ofType, number, ITEMS_PER_PAGE);
  const rows = items.map(({ id }) => {
    return list === 'unfinished'
      ? `<div class="itemeditor"><img class="itemeditor__thumb" data-id="${id}"></div>`
      : `<table><tr class="dp-item" id="${id}"><td>${id}</td></tr></table>`;
  });
  const pager = Array.from({ length: pages > 1 ? pages : 0 }, (_, index) => {
    return `<a data-page="${index + 1}" href="?${type ? `type=${type}&amp;` : ''}page=${index + 1}">${index + 1}</a>`;
  });
  return memberPage(site, list, rows.join('\n') + pager.join('\n'));
}

function salesList(site: Site, number: number): SiteAnswer {
  const { items } = takeUpToLast(listEntries(site, 'depositphotos'), number, SALES_PER_PAGE);
  const rows = items.map(entry => `<tr>${createCells(entry).map(cell => `<td>\n  ${cell} </td>`).join('')}</tr>`);
  return memberPage(site, 'Sales', `<table>
    <tr><th></th><th>File ID</th><th>File</th><th>Date</th><th>Size</th><th>Method</th><th>Before tax</th><th>Tax</th>
      <th>Net</th></tr>
    ${rows.join('\n')}</table>`);
}

function createTabs(items: Item[]): string {
  return Object.entries(TYPES).map(([type, label]) => {
    const count = items.filter(item => getType(item) === type).length;
    return `<a href="?type=${type}">${label} (${count.toLocaleString('en-US')})</a>`;
  }).join('\n');
}

function takeUpToLast<Entry>(entries: Entry[], number: number, size: number) {
  return takePage(entries, Math.min(number, Math.max(1, Math.ceil(entries.length / size))), size);
}

function listFiles({ contributor: { now, getAccount } }: Site, list: string): Item[] {
  return getAccount('depositphotos').items.filter(item => LISTS[list]!.includes(getStage(item, now)));
}
