import type { Item, Stage } from './contributor.ts';
import {
  createAsset, createDreamstimeRecords, createPieces, getSearchTerm, isShown, toSizeText,
} from './records/dreamstime.ts';
import { MONTHS, listItems, toMoneyText } from './records/values.ts';
import {
  CHALLENGE, forMembers, type Hosts, page, redirect, type Route, type Site, type SiteAnswer, takePage,
} from './site.ts';

/** The button works when the sign-in script has loaded, and that loads when the form first gets the focus. */
const FORM = `<form id="loginfrm" method="post">
  <input id="uname" name="uname"><input id="pass" name="pass" type="password">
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
    '/account/online-files': ({ query }) => onlineList(site, query),
    '/account/earnings-stats': ({ query }) => itemStatistics(site, query.get('imageid')),
    '/account/earnings-images': ({ query }) => salesList(site, Number(query.get('pg') ?? 1)),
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
      '/pages/auth/login/login.js': () => ({ headers: { 'content-type': 'text/javascript' }, body: SCRIPT }),
      ...Object.fromEntries(Object.entries(members).map(([path, route]) => [path, forMembers('/login.php', route)])),
      '/:title': ({ params }) => publicPage(site, params.title!),
    },
  };
}

/** The figures come a moment after the page. */
function account(site: Site): SiteAnswer {
  const { accountSummary } = createDreamstimeRecords(site);
  const { onlineFiles, pendingFiles, refusedFiles, unfinishedFiles, availableEarnings } = accountSummary;
  const counts = { Online: onlineFiles, Pending: pendingFiles, Refused: refusedFiles, Unfinished: unfinishedFiles };
  const list = [
    ...Object.entries(counts).map(([kind, count]) => [`${kind} files`, Number(count).toLocaleString('en-US')]),
    ['Current earnings', toMoneyText(Number(availableEarnings))],
  ].map(([label, value]) => `<li><div style="text-transform: uppercase">${label}</div><div>${value}</div></li>`);
  return page('My account', `
    <script>var memberid = ${accountSummary.contributorId};</script>
    <a class="user_stats_trigger"> ${accountSummary.contributorName} </a>
    <ul class="dashboard-stats"><li>Loading…</li></ul>
    <script>
      setTimeout(() => {
        document.querySelector('.dashboard-stats').innerHTML = ${JSON.stringify(list.join(''))};
      }, ${500 / site.speed});
    </script>`);
}

/** In the order of the files' numbers, whenever they came online. */
function onlineList(site: Site, query: URLSearchParams): SiteAnswer {
  const type = query.get('itemstype') ?? 'all';
  const files = listItems(site, 'dreamstime', 'online')
    .filter(({ file }) => type === 'all' || type === file.kind)
    .sort((a, b) => b.id - a.id);
  const { items, total, pages, page: number } = takePage(files, Number(query.get('pg') ?? 1), ITEMS_PER_PAGE);
  const rows = items.map(item => {
    const { thumbnail, title, itemUrl, downloads, level } = createAsset(site, item);
    const { pathname } = new URL(String(itemUrl));
    return `<div class="account-list__item">
      <a href="${pathname}"><img src="${thumbnail}"></a>
      <div class="account-list__text"><a class="account-list__title" href="${pathname}"> ${title} </a>
        <p>Level ${level} | ${downloads} ${downloads === 1 ? 'download' : 'downloads'}</p>
        <div class="js-d-text">File ID: ${item.id}
          Uploaded: ${toDateText(item.uploadedAt)} | Extended licenses | online since: ${toDateText(item.reviewedAt)}</div>
      </div></div>`;
  });
  const first = (number - 1) * ITEMS_PER_PAGE + 1;
  const counter = `Showing ${first} - ${first + items.length - 1} of ${total.toLocaleString('en-US')} files`;
  return page('Online files', `<main class="account-content">
    ${total > 0 ? `<div class="account-pagination__counter">${counter}</div>` : ''}
    <div class="account-list">${rows.join('\n') || 'No images found'}</div>${createPager(number, pages)}</main>`);
}

function itemStatistics(site: Site, id: string | null): SiteAnswer {
  const item = findItem(site, id);
  if (!item) return { ...page('Not found'), status: 404 };
  return page('Earnings of a file', `<main><pre>
    Download Excel
    Original filename was: ${item.file.name}
    ${item.file.title}
    ${String(createAsset(site, item).description).slice(0, 40)}
  </pre></main>`);
}

function publicPage(site: Site, title: string): SiteAnswer {
  const item = findItem(site, /-(?:image|video)(\d+)$/.exec(title)?.[1]);
  if (!item) return { ...page('Not found'), status: 404 };
  const asset = createAsset(site, item);
  const { name, width, height, bytes, kind } = item.file;
  const facts = {
    '@type': 'ImageObject', description: asset.description, keywords: item.file.keywords.join(', '),
    uploadDate: `${asset.publicUploadDate}T08:00:00+00:00`,
  };
  const licenses = [
    ...(asset.extendedLicenses as string[]).map(code => `<input id="${code}" type="checkbox">`),
    ...(asset.extendedLicensesUnavailable as string[]).map(code => `<input id="${code}" type="checkbox" disabled>`),
  ];
  const sizes = [
    createSize('Small', width / 4, height / 4, bytes / 16, kind === 'video' ? 'mp4' : 'jpg'),
    createSize('Original', width, height, bytes, name.split('.').at(-1)!),
  ];
  return page(item.file.title, `
    <script type="application/ld+json">${JSON.stringify(facts)}</script>
    <div class="item-preview"><img src="${asset.thumbnail}">
      <span class="item-preview__stamp"> ${asset.licenseStamp} </span></div>
    ${sizes.join('\n')}
    ${licenses.map(license => `<div class="licenses-table__item">${license}</div>`).join('\n')}`);
}

function createSize(name: string, width: number, height: number, bytes: number, extension: string): string {
  return `<div class="size"><span class="size__name">${name}</span>
    <span class="size__res">${Math.round(width)}x${Math.round(height)}px ${toSizeText(bytes)}</span>
    <span class="size__ext">${extension}</span></div>`;
}

/** Each page begins with the day of its first sale. */
function salesList(site: Site, number: number): SiteAnswer {
  const { items, pages } = takePage(site.contributor.getAccount('dreamstime').sales, number, SALES_PER_PAGE);
  let lastDay = '';
  const rows = items.map(sale => {
    const { item: { id, file }, time } = sale;
    const day = toDateText(time, 'monthFirst');
    const heading = day === lastDay ? '' : `<div class="account-list__date">${day}</div>`;
    lastDay = day;
    const term = getSearchTerm(sale);
    return `${heading}<div class="account-list__item">
      <a href="/account/earnings-stats?imageid=${id}"><img></a>
      <div class="account-list__text"><a class="account-list__title"> ${file.title} </a>
        <p>${createPieces(sale).join(' <span class="account-list__sep"></span> ')}</p>
        ${term ? `<div class="d-text">Buyer searched for: ${term}</div>` : ''}</div></div>`;
  });
  return page('Earnings', `<div class="account-list">${rows.join('\n')}</div>${createPager(number, pages)}`);
}

/** The cards of a list come a moment after its page. */
function statusList(site: Site, path: string): SiteAnswer {
  const { stages, isEmpty } = LISTS[path]!;
  const items = stages.flatMap(stage => listItems(site, 'dreamstime', stage)).filter(item => isShown(site, item));
  const cards = items.map(item => {
    const { id, file: { name } } = item;
    return `<div class="upload-item" id="${id}"><img src="${createAsset(site, item).thumbnail}">
      <a href="/upload/edit${id}" data-id="${id}">Edit</a>
      <span class="js-filenamefull" data-text="${name}">${name.slice(0, 8)}…</span>
      <span class="extension">${name.split('.').at(-1)!.toUpperCase()}</span>
      <p>Date: ${toShortDateText(item)}</p></div>`;
  });
  return page('Files', `<main><section></section></main><script>
    setTimeout(() => {
      document.querySelector('section').innerHTML = ${JSON.stringify(cards.join('') || isEmpty).replaceAll('</', '<\\/')};
    }, ${700 / site.speed});
  </script>`);
}

function createPager(number: number, pages: number): string {
  return `<div class="account-pagination">${number} of ${Math.max(1, pages)} ${pages > 1 ? 'pages' : 'page'}</div>`;
}

function findItem({ contributor }: Site, id: string | null | undefined): Item | undefined {
  return contributor.getAccount('dreamstime').items.find(item => String(item.id) === id);
}

function toDateText(time: number, order?: 'monthFirst'): string {
  const date = new Date(time);
  const [day, month, year] = [date.getUTCDate(), LONG_MONTHS[date.getUTCMonth()], date.getUTCFullYear()];
  return order ? `${month} ${day}, ${year}` : `${String(day).padStart(2, '0')} ${month} ${year}`;
}

function toShortDateText({ uploadedAt }: Item): string {
  const date = new Date(uploadedAt);
  return `${MONTHS[date.getUTCMonth()]} ${date.getUTCDate()}, ${date.getUTCFullYear()}`;
}
