import type { Item, Stage } from './contributor.ts';
import {
  createAsset, createDreamstimeRecords, createPieces, getSearchTerm, isShown, toSizeText,
} from './records/dreamstime.ts';
import { MONTHS, listItems, toMoneyText } from './records/values.ts';
import {
  CHALLENGE, drawAnswer, drawInView, drawWhenSeen, forMembers, type Hosts, LATE_ANSWERS, more, page, redirect, type Route, showOne, showPage,
  type Site, type SiteAnswer, takePage,
} from './site.ts';

/**
 * The button works when the sign-in script has loaded, and that loads when the form first gets the focus. The field for the password is drawn
 * anew when the page has the user name.
 */
const FORM = `<form id="loginfrm" method="post">
  <input id="uname" name="uname" onchange="pass.outerHTML = pass.outerHTML"><input id="pass" name="pass" type="password">
  <button id="loginbtn" type="button">Sign in</button>
  <button id="passemllink" type="button">E-mail me a sign-in link</button>
</form>
<script>
  loginfrm.addEventListener('focusin', () => {
    document.head.append(Object.assign(document.createElement('script'), { src: '/pages/auth/login/login.js' }));
  }, { once: true });
</script>`;

const SCRIPT = `document.querySelector('#loginbtn').onclick = () => document.querySelector('#loginfrm').submit();`;

const ITEMS_PER_PAGE = 10;
const SALES_PER_PAGE = 20;
/** A list of files that are not online has no further pages. */
const CARDS_SHOWN = 20;

const LONG_MONTHS = [
  'January', 'February', 'March', 'April', 'May', 'June', 'July', 'August', 'September', 'October', 'November', 'December',
];

/** The lists of items that are not online, and what each says when it has none. */
const LISTS: Record<string, { stages: Stage[]; isEmpty: string }> = {
  '/upload': { stages: ['uploaded', 'incomplete'], isEmpty: 'No files' },
  '/upload/under-review': { stages: ['inReview'], isEmpty: 'No files under review' },
  '/upload/refused-files': { stages: ['rejected'], isEmpty: 'No refused files' },
  '/account/disabled-files': { stages: [], isEmpty: 'No images found' },
};

export function createDreamstime(site: Site): Hosts {
  const members: Record<string, Route> = {
    '/account': () => account(site),
    '/account/online-files': ({ query }) => (
      query.has('pg') ? onlineList(site, Number(query.get('pg'))) : onlineCount(site, query.get('itemstype') ?? 'all')),
    '/account/earnings-stats': ({ query }) => itemStatistics(site, query.get('imageid')),
    '/account/earnings-images': ({ query }) => salesList(site, Number(query.get('pg'))),
  };
  for (const path of Object.keys(LISTS)) members[path] = () => statusList(site, path);
  return {
    main: {
      '/': () => page('Stock photography'),
      '/login.php': ({ isSignedIn, query }) => {
        if (isSignedIn) return redirect(query.get('jump_to') ?? '/');
        return page('Sign in', site.asksFor === 'challenge' ? FORM + CHALLENGE : FORM);
      },
      'POST /login.php': ({ form, query }) => {
        return site.signIn(form.get('uname'), form.get('pass'), FORM, query.get('jump_to') ?? '/');
      },
      ...LATE_ANSWERS,
      '/pages/auth/login/login.js': () => ({ headers: { 'content-type': 'text/javascript' }, body: SCRIPT }),
      ...Object.fromEntries(Object.entries(members).map(([path, route]) => [path, forMembers('/login.php', route)])),
      '/:title': ({ params }) => publicPage(site, params.title!),
    },
  };
}

/**
 * Zeros hold the places of the figures until the page has got them, on some days all but the balance. Those for narrow screens count up only
 * when somebody sees them.
 */
function account(site: Site): SiteAnswer {
  const { accountSummary } = createDreamstimeRecords(site);
  const { onlineFiles, pendingFiles, refusedFiles, unfinishedFiles, availableEarnings } = accountSummary;
  const counts = {
    Online: onlineFiles, Pending: pendingFiles, Refused: refusedFiles, Unfinished: unfinishedFiles,
  };
  const list = [
    ...Object.entries(counts).map(([kind, count]) => [`${kind} files`, Number(count).toLocaleString('en-US')]),
    ['Current earnings', toMoneyText(Number(availableEarnings))],
  ].map(([label, value]) => `<li>${label}<br>${value}</li>`);
  const links = ['Pending files', 'Current earnings'].map(label => `<li><a href="/account">${label}</a></li>`);
  const zeros = list.map(entry => entry.replace(/[\d,.]+(?=<\/li>)/, '0'));
  const [before] = showOne(site, [zeros, [...zeros.slice(0, -1), ...list.slice(-1)]]);
  const figures = site.isGenerous ? drawWhenSeen(zeros.join(''), list.join('')) : list.join('');
  const owner = `<script>var memberid = ${accountSummary.contributorId};</script>`;
  return page('My account', `
    ${more(site, `<a class="user_stats_trigger"> ${accountSummary.contributorName} </a>`)}
    <ul class="dashboard-stats">${drawAnswer(site, before!.join(''), [owner, figures, more(site, links.join(''))].join(''), 2500)}</ul>
    <ul class="dashboard-stats" hidden>${zeros.join('').replaceAll('<br>', '\n')}</ul>`);
}

/** How many files of a kind are online: a page that says nothing has none. That of all kinds counts them when it has loaded. */
function onlineCount(site: Site, type: string): SiteAnswer {
  const { length } = listOnline(site).filter(({ file }) => type === 'all' || type === file.kind);
  const counter = length > 0 ? createCounter(1, length) + createPager(site, 1, Math.ceil(length / ITEMS_PER_PAGE)) : '';
  const content = type === 'all' && counter ? drawAnswer(site, createCounter(1, 0), counter, 1500) : counter;
  return page('Online files', `<main class="account-content">${content}</main>`);
}

/** In the order of the files' numbers, whenever they came online. That it is the list, its frame says, or its counter. */
function onlineList(site: Site, wanted: number): SiteAnswer {
  const files = listOnline(site).sort((a, b) => b.id - a.id);
  if (files.length === 0) return page('Online files');
  return showPage(site, wanted, Math.ceil(files.length / ITEMS_PER_PAGE), number => {
    const { items, pages, total } = takePage(files, number, ITEMS_PER_PAGE);
    const signs = showOne(site, ['frame', 'counter']);
    return page('Online files', `${signs.includes('counter') ? createCounter(number, total) : ''}
      <div${signs.includes('frame') ? ' class="account-list"' : ''}>${items.map(item => onlineFile(site, item)).join('\n')}</div>
      ${more(site, createPager(site, number, pages))}`);
  });
}

function onlineFile(site: Site, item: Item): string {
  const { thumbnail, title, itemUrl, downloads, level } = createAsset(site, item);
  return `<div class="account-list__item"><img src="data:," data-src="${thumbnail}">
    <div class="account-list__text"><a class="account-list__title" href="${itemUrl}"> ${title} </a>
      ${more(site, `<p>Level ${level} | ${downloads} ${downloads === 1 ? 'download' : 'downloads'}</p>`)}
      <div class="js-d-text">File ID ${item.id}
        Uploaded: ${toDateText(item.uploadedAt)} | Extended licenses | online since: ${toDateText(item.reviewedAt)}</div>
    </div></div>`;
}

function createCounter(page: number, total: number): string {
  const [first, last] = [(page - 1) * ITEMS_PER_PAGE + 1, page * ITEMS_PER_PAGE].map(number => Math.min(number, total));
  return `<div class="account-pagination__counter">Showing ${first} - ${last} of ${total.toLocaleString('en-US')}</div>`;
}

function itemStatistics(site: Site, id: string | null): SiteAnswer {
  const item = findItem(site, id);
  if (!item) return { ...page('Not found'), status: 404 };
  return page('Earnings of a file', `<pre>
    Download Excel
    ${showOne(site, ['', `File ${id} | `])[0]}Original filename was: ${item.file.name}
    ${more(site, `${item.file.title}\n${String(createAsset(site, item).description).slice(0, 40)}`)}
    Sales of this file
  </pre>`.replaceAll('\n', showOne(site, ['\n', '<br>'])[0]!));
}

function publicPage(site: Site, title: string): SiteAnswer {
  const item = findItem(site, /-(?:image|video)(\d+)$/.exec(title)?.[1]);
  if (!item) return { ...page('Not found'), status: 404 };
  const {
    description, keywords, licenseStamp, publicUploadDate, extendedLicenses, extendedLicensesUnavailable,
  } = createAsset(site, item);
  const { name, width, height, bytes, kind } = item.file;
  const facts = {
    description, keywords: showOne(site, [keywords, String(keywords)])[0],
    ...(site.isGenerous && { '@type': 'ImageObject', uploadDate: `${publicUploadDate}T08:00:00+00:00` }),
  };
  const licenses = [
    ...(extendedLicenses as string[]).map(code => `<input id="${code}" type="checkbox">`),
    ...(extendedLicensesUnavailable as string[]).map(code => `<input id="${code}" type="checkbox" disabled>`),
  ];
  const sizes = [
    createSize('Small', width / 4, height / 4, bytes / 16, kind === 'video' ? 'mp4' : 'jpg'),
    createSize('Original', width, height, bytes, name.split('.').at(-1)!),
  ];
  return page(item.file.title, `
    <script type="application/ld+json">${JSON.stringify(facts)}</script>
    <div class="item-preview">${licenseStamp ? `<span class="item-preview__stamp"> ${licenseStamp} </span>` : ''}</div>
    ${site.isGenerous || kind === 'video' ? sizes.join('\n') : ''}
    ${licenses.map(license => `<div class="licenses-table__item">${license}</div>`).join('\n')}`);
}

function createSize(name: string, width: number, height: number, bytes: number, extension: string): string {
  return `<div class="size"><span class="size__name">${name}</span>
    <span class="size__res">${Math.round(width)}x${Math.round(height)}px ${toSizeText(bytes)}</span>
    <span class="size__ext">${extension}</span></div>`;
}

/** Each page begins with the day of its first sale. */
function salesList(site: Site, wanted: number): SiteAnswer {
  const { sales } = site.contributor.getAccount('dreamstime');
  return showPage(site, wanted, Math.ceil(sales.length / SALES_PER_PAGE), number => {
    const { items, pages } = takePage(sales, number, SALES_PER_PAGE);
    const [order] = showOne(site, ['monthFirst', 'dayFirst'] as const);
    let lastDay = '';
    const rows = items.map(sale => {
      const { item: { id, file }, time } = sale;
      const day = toDateText(time, order);
      const heading = day === lastDay ? '' : `<div class="account-list__date">${day}</div>`;
      lastDay = day;
      const term = getSearchTerm(sale);
      return `${heading}<div class="account-list__item">
        <a href="/account/earnings-stats?imageid=${id}"><img></a>
        <div class="account-list__text"><a class="account-list__title"> ${file.title} </a>
          <p>${createPieces(sale).join(' <span class="account-list__sep"></span> ')}</p>
          ${term ? `<div class="d-text">Buyer searched for: ${term}</div>` : ''}</div></div>`;
    });
    return page('Earnings', `<div class="account-list">${rows.join('\n')}</div>${createPager(site, number, pages)}`);
  });
}

/** Until the cards of a list come, its page shows one that has left it, or says that there is none. Each has its number in one of three places. */
function statusList(site: Site, path: string): SiteAnswer {
  const { stages, isEmpty } = LISTS[path]!;
  const items = stages.flatMap(stage => listItems(site, 'dreamstime', stage)).filter(item => isShown(site, item));
  const cards = items.slice(0, CARDS_SHOWN).map(item => {
    const { id, file: { name } } = item;
    const [start] = showOne(site, [
      `<div class="upload-item" id="${id}">`,
      `<div class="upload-item"><a data-id="${id}">Edit</a>`,
      `<div class="upload-item"><a href="/upload/edit${id}">Edit</a>`,
    ]);
    return `${start}<img src="${createAsset(site, item).thumbnail}">
      <span class="js-filenamefull" data-text="${name}">${name.slice(0, 8)}…</span>
      <span class="extension">${name.split('.').at(-1)!.toUpperCase()}</span>
      <p>Date: ${toShortDateText(item)}</p></div>`;
  });
  const list = site.isGenerous && cards.length > 0 ? drawInView(cards, 3) : cards.join('');
  const [notice] = showOne(site, [`<main>${isEmpty}</main>`, `<p class="js-no-items">${isEmpty}</p>`]);
  const [before] = showOne(site, [notice!, '<div class="upload-item" id="1"></div>']);
  const template = more(site, '<div class="upload-item" id="template" hidden></div>');
  return page('Files', `<section>${template}${drawAnswer(site, before!, list || notice!, 1500)}</section>`);
}

/** That a list has pages can be seen always, and how many only sometimes. */
function createPager(site: Site, number: number, pages: number): string {
  return `<div class="account-pagination">${more(site, `${number} of ${pages} ${pages > 1 ? 'pages' : 'page'}`)}</div>`;
}

function listOnline(site: Site): Item[] {
  return listItems(site, 'dreamstime', 'online');
}

function findItem({ contributor }: Site, id: string | null | undefined): Item | undefined {
  return contributor.getAccount('dreamstime').items.find(item => String(item.id) === id);
}

function toDateText(time: number, order: 'monthFirst' | 'dayFirst' = 'dayFirst'): string {
  const date = new Date(time);
  const [day, month, year] = [date.getUTCDate(), LONG_MONTHS[date.getUTCMonth()], date.getUTCFullYear()];
  return order === 'monthFirst' ? `${month} ${day}, ${year}` : `${String(day).padStart(2, '0')} ${month} ${year}`;
}

function toShortDateText({ uploadedAt }: Item): string {
  const date = new Date(uploadedAt);
  return `${MONTHS[date.getUTCMonth()]} ${date.getUTCDate()}, ${date.getUTCFullYear()}`;
}
