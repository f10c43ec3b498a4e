import {
  ACCOUNT_COLUMNS, type AdjustmentRow, type ItemRow, PRODUCT_LABELS, createAdjustmentRow, createItemRows, listDaySales,
} from './records/shutterstock.ts';
import { MONTHS, toDay, toMoneyText } from './records/values.ts';
import { json, more, page, type Route, showOne, type Site, type SiteAnswer, takePage } from './site.ts';

/** A tab in the dialog of a day. */
interface Product {
  key: string;
  label: string;
  downloads: number;
}

/** A page of the table that a tab shows. */
interface ItemPage {
  items: ItemRow[];
  page: number;
  pages: number;
}

interface PageOptions {
  speed: number;
  isGenerous: boolean;
  years: number[];
  monthNames: string[];
  /** With earnings: the page asks for no others. */
  months: string[];
  year: number;
  month: number;
  balance: string;
  /** What opens a menu, what is there while a month loads, and what in place of a month without earnings. */
  trigger: string;
  loading: string;
  nothing: string;
  /** How a table with pages counts them, if it does. */
  count: string;
}

/** As many as there are months, so that one menu can be taken for the other. */
const YEARS_LISTED = 12;
const ROWS_PER_PAGE = 4;

/** What the page of the earnings asks for while it is used: each table by itself. */
export function createEarningsApi(site: Site): Record<string, Route> {
  const getAccount = () => site.contributor.getAccount('shutterstock');
  const listDay = (day: string) => listDaySales(getAccount().sales).filter(entry => entry.day === day);
  return {
    '/earnings/months/:month': ({ params }) => json(createMonth(site, params.month!)),
    '/earnings/days/:day': ({ params }) => {
      return json(createProducts(listDay(params.day!)).filter(({ downloads }) => site.isGenerous || downloads > 0));
    },
    '/earnings/days/:day/:product': ({ params, query }) => {
      const rows = listDay(params.day!).filter(({ product }) => product === params.product).flatMap(entry => createItemRows(site, entry));
      return json(takePage(rows, Number(query.get('page')), ROWS_PER_PAGE));
    },
    '/earnings/adjustments': () => json(getAccount().sales.filter(({ amount }) => amount < 0).map(createAdjustmentRow)),
  };
}

/** A page with its state, as all of the site's pages have it. */
export function statePage(title: string, props: object, content = ''): SiteAnswer {
  const state = JSON.stringify({ props }).replaceAll('<', '\\u003c');
  return page(title, `<script id="__NEXT_DATA__" type="application/json">${state}</script>${content}`);
}

/**
 * The page with the earnings by month, day and product. It need not know when the account was opened, nor have a tab for
 * adjustments where there are none, nor keep its filters when that is chosen. Its tables make way for others without a sign, if there
 * is one that they are on their way, and the first month has none.
 */
export function showEarnings(site: Site): SiteAnswer {
  const { now, getAccount } = site.contributor;
  const { items, sales, payments, balance } = getAccount('shutterstock');
  const createTime = new Date((items.at(-1)?.uploadedAt ?? now) - 3 * 24 * 60 * 60 * 1000).toISOString();
  const dehydratedState = { queries: [{ state: {} }, { state: { data: { details: { account: { createTime } } } } }] };
  const [props] = showOne(site, [{ pageProps: { dehydratedState } }, { dehydratedState }, {}]);
  const [year, month] = toDay(now).split('-').map(Number) as [number, number];
  const yearCount = site.isGenerous ? YEARS_LISTED : year - Number(createTime.slice(0, 4)) + 1;
  const options: PageOptions = {
    speed: site.speed,
    isGenerous: site.isGenerous,
    years: Array.from({ length: yearCount }, (_, index) => year - index),
    // The site names the months in the contributor's language.
    monthNames: MONTHS.map((_, index) => new Date(2024, index).toLocaleString('de', { month: 'long' })),
    months: [...new Set([...sales.filter(({ amount }) => amount >= 0), ...payments].map(({ time }) => toDay(time).slice(0, 7)))],
    year,
    month,
    balance: toMoneyText(balance),
    trigger: showOne(site, [
      '<div data-testid="select-input"><i role="button">▾</i></div>', '<i role="button">▾</i>', '<i role="combobox">▾</i>', '<button>▾</button>',
    ])[0]!,
    loading: `<p ${showOne(site, ['aria-busy="true"', 'role="progressbar"', 'data-testid="MonthLoader"']).join(' ')}>…</p>`,
    nothing: showOne(site, [
      '<p data-testid="MonthlyTableEmptyState">No earnings</p>', '', '<table data-testid="MonthlyTable"><tbody></tbody></table>',
    ]).join(''),
    count: showOne(site, ['NUMBER von PAGES', 'of PAGES', ''])[0]!,
  };
  const hasAdjustments = site.isGenerous || sales.some(({ amount }) => amount < 0);
  const tab = site.isGenerous ? 'aria-controls="tabpanel-Adjustments">Anpassungen' : `>${keepWidth('Adjustments')}`;
  const { headers, body } = statePage('Einnahmen', props!, `
    <header data-testid="EarningsSummaryPageHeader">
      ${more(site, '<span data-testid="unpaidEarnings">Unpaid earnings: $0.00</span>')}
    </header>
    <div>${more(site, '<button role="tab" aria-selected="true">Übersicht</button>')}
      ${hasAdjustments ? `<button role="tab" ${tab}</button>` : ''}</div>
    <p role="progressbar" style="visibility: hidden">…</p><p role="progressbar" style="opacity: 0">…</p><p role="progressbar" aria-hidden="true"></p>
    <p role="progressbar" aria-valuenow="84">84 % of the next payout</p>
    <main id="filters"></main><main id="month"></main><main id="tabpanel-Adjustments"></main><div id="modalRoot"></div>
    <script>(${runEarningsPage})(${JSON.stringify(options)}, ${keepWidth});</script>`);
  return { headers, body: String(body).replace('lang="en"', 'lang="de"') };
}

/** A label that is there once more, hidden, to be as wide as when it is bold. */
function keepWidth(label: string): string {
  return `<span>${label}</span><b style="visibility: hidden">${label}</b>`;
}

/** The cells of each day, newest first. */
function createMonth(site: Site, month: string): string[][] {
  const { sales, payments } = site.contributor.getAccount('shutterstock');
  const isInMonth = ({ time }: { time: number }): boolean => toDay(time).startsWith(month);
  const daySales = listDaySales(sales.filter(isInMonth));
  const paid = payments.filter(isInMonth);
  const days = [...new Set([...daySales.map(({ day }) => day), ...paid.map(({ time }) => toDay(time))])].sort().reverse();
  return days.map(day => {
    const ofDay = daySales.filter(entry => entry.day === day);
    const columns = [
      ...Object.keys(PRODUCT_LABELS).map(key => ofDay.filter(({ product }) => product === key).map(item => item.earnings)),
      ...Object.keys(ACCOUNT_COLUMNS).map(key => {
        return paid.filter(({ label, time }) => label === key && toDay(time) === day).map(({ amount }) => amount);
      }),
    ];
    const [year, monthOfDay, date] = day.split('-').map(Number);
    const downloads = sum(ofDay.map(item => item.downloads));
    return [
      `${monthOfDay}/${date}/${year}`,
      downloads === 0 ? '-' : downloads.toLocaleString('en-US'),
      toMoneyText(sum(columns.flat())),
      ...columns.map(amounts => (amounts.length === 0 ? '-' : toMoneyText(sum(amounts)))),
    ];
  });
}

function createProducts(ofDay: ReturnType<typeof listDaySales>): Product[] {
  return Object.entries(PRODUCT_LABELS).map(([key, label]) => {
    return { key, label, downloads: sum(ofDay.filter(({ product }) => product === key).map(item => item.downloads)) };
  });
}

function sum(values: number[]): number {
  return values.reduce((total, value) => total + value, 0);
}

/**
 * Runs in the page. Controls and rows come late, and the filters are there before they listen. A month is first shown as it was at the last
 * visit, and stays so when the site refuses it. A day's dialog opens with the
 * day that was shown before, or begins anew when a product has been chosen already, and not every click on its close button
 * counts. The page doesn't say when an answer is late or missing: an item table goes on to show its old rows, and a month its sign of
 * loading.
 */
function runEarningsPage(options: PageOptions, keepWidth: (label: string) => string): void {
  const { speed, isGenerous, years, ...period } = options;
  const later = (ms: number, act: () => void) => setTimeout(act, ms / speed);
  const find = (selector: string) => document.querySelector<HTMLElement>(selector)!;
  let isListening = isGenerous;
  later(4000, () => { isListening = true; });

  function createFilter(name: 'year' | 'month', entries: { text: string; value: number }[]): void {
    find('#filters').insertAdjacentHTML('beforeend', `<div data-testid="DesktopFilter-${name}">
      <b aria-controls="filters">?</b>${options.trigger}<input value="${period[name]}"></div>`);
    const filter = find(`[data-testid="DesktopFilter-${name}"]`);
    const trigger = filter.querySelector<HTMLElement>('[role], button')!;
    const isNamed = isGenerous && name === 'year';
    if (isNamed) trigger.setAttribute('aria-controls', 'years');
    trigger.onmousedown = () => isListening && later(120, () => {
      const menu = document.createElement('ul');
      menu.setAttribute('role', 'listbox');
      if (isNamed) menu.id = 'years';
      for (const { text, value } of entries) {
        const entry = document.createElement('li');
        entry.setAttribute('role', 'option');
        if (isGenerous && name === 'month') entry.dataset.value = String(value);
        entry.textContent = ` ${text} `;
        entry.onclick = () => {
          period[name] = value;
          filter.querySelector('input')!.value = String(period[name]);
          later(900, () => menu.remove());
          void showMonth();
        };
        // The page has to ask how old the account is.
        later(name === 'year' && value !== entries[0]!.value ? 700 : 0, () => menu.append(entry));
      }
      document.body.append(menu);
    });
  }

  document.onkeydown = ({ key }) => {
    const menus = document.querySelectorAll('[role="listbox"]');
    if (key === 'Escape') later(900, () => menus.forEach(menu => menu.remove()));
  };

  /** Null when the site has failed. */
  async function ask<Answer>(path: string): Promise<Answer | null> {
    const answer = await fetch(path).catch(() => null);
    // Without a session, the page that is loaded again leads to the sign-in page.
    if (answer?.status === 401) location.reload();
    return answer?.ok ? answer.json() : null;
  }

  let loads = 0;
  async function showMonth(): Promise<void> {
    const load = (loads += 1);
    const { year, month } = period;
    const name = `${year}-${String(month).padStart(2, '0')}`;
    const fileName = `${year}_${month}_earnings_by_month.csv`;
    const area = find('#month');
    const show = (shown: string[][]): void => {
      if (load !== loads) return;
      const table = `<table data-testid="MonthlyTable">
        ${isGenerous ? '<thead><tr><th>Date</th></tr></thead>' : ''}<tbody>${shown.map(([date, ...cells]) => {
          const [monthOfDay, day] = date!.split('/').map(part => part.padStart(2, '0'));
          const opener = `<a data-testid="DateLinkCell-${year}-${monthOfDay}-${day}">${date}</a>`;
          return `<tr><td> ${cells[0] === '-' ? date : opener}\n </td>${cells.map(cell => `<td>${cell}</td>`).join('')}</tr>`;
        }).join('')}</tbody></table>`;
      const forSmallScreens = isGenerous ? `<div hidden>${table}</div>` : '';
      area.innerHTML = (isGenerous ? `<a download="${fileName}" href="/csv">CSV</a>` : '')
        + (shown.length === 0 ? options.nothing : forSmallScreens + table);
      for (const opener of area.querySelectorAll<HTMLElement>('#month > table [data-testid^="DateLinkCell-"]')) {
        opener.onclick = () => openDay(opener.dataset.testid!.slice('DateLinkCell-'.length));
      }
    };
    if (!isGenerous && !options.months.includes(name)) {
      show([]);
      return;
    }
    const kept = localStorage.getItem(name);
    if (kept) show(JSON.parse(kept));
    area.querySelector('a[download]')?.setAttribute('download', fileName);
    area.insertAdjacentHTML('afterbegin', load === 1 ? '<p>…</p>' : options.loading);
    const loading = area.firstElementChild!;
    const rows = await ask<string[][]>(`/earnings/months/${name}`);
    loading.remove();
    if (!rows) {
      if (load === loads && !kept) area.innerHTML = '<table data-testid="MonthlyTable"><tbody><tr><td>…</td></tr></tbody></table>';
      return;
    }
    localStorage.setItem(name, JSON.stringify(rows));
    later(250, () => {
      if (load % 3 === 0) show([]);
      later(600, () => show(rows.slice(0, 3)));
      later(800, () => show(rows));
    });
  }

  const dialog = find('#modalRoot');
  let openedDay = '';
  let products: Product[] = [];
  /** The page can keep it for the next day. */
  let chosenProduct = '';
  const getChosen = () => products.find(({ key }) => key === chosenProduct) ?? products[0];
  let shownItems: ItemPage = { items: [], page: 1, pages: 1 };
  let openings = 0;
  let closings = 0;
  let tables = 0;

  function openDay(day: string): void {
    openedDay = day;
    const opening = (openings += 1);
    const answer = ask<Product[]>(`/earnings/days/${day}`);
    later(150, async () => {
      dialog.innerHTML = `<button aria-label="Close">×</button>
        <div data-testid="ProductTabFilters"></div><div id="product"></div>`;
      dialog.querySelector<HTMLElement>('[aria-label="Close"]')!.onclick = () => {
        closings += 1;
        if (closings !== 5) later(80, () => { dialog.innerHTML = ''; });
      };
      showProducts();
      showItems();
      products = await answer ?? products;
      const begin = (): void => {
        if (opening !== openings) return;
        showProducts();
        void loadItems(getChosen()?.key, 1);
      };
      if (opening % 2 === 0) begin();
      later(550, begin);
    });
  }

  function showProducts(): void {
    const bar = dialog.querySelector('[data-testid="ProductTabFilters"]');
    if (!bar) return;
    bar.innerHTML = products.map(({ key, label, downloads }, index) => {
      const text = `${label.replace('&', '&amp;')}${index % 2 === 0 ? '<br>' : ' '}(${downloads})`;
      return `<button aria-selected="${key === getChosen()!.key}">${isGenerous ? keepWidth(text) : text}</button>`;
    }).join('');
    bar.querySelectorAll('button').forEach((button, index) => {
      button.onclick = () => {
        bar.querySelector('[aria-selected="true"]')!.ariaSelected = 'false';
        button.ariaSelected = 'true';
        if (isGenerous) chosenProduct = products[index]!.key;
        void loadItems(products[index]!.key, 1);
      };
    });
  }

  async function loadItems(product: string | undefined, number: number): Promise<void> {
    const table = (tables += 1);
    const answer = await ask<ItemPage>(`/earnings/days/${openedDay}/${product}?page=${number}`);
    if (!answer || table !== tables) return;
    shownItems = answer;
    later(100, () => showItems(product));
  }

  function showItems(product?: string): void {
    const area = dialog.querySelector<HTMLElement>('#product');
    if (!area) return;
    const { items, page: number, pages } = shownItems;
    const showPicture = ({ publicUrl, thumbnailUrl }: ItemRow) => (
      publicUrl ? `<a href="${publicUrl}"><img src="${thumbnailUrl}"></a>` : '');
    const fading = isGenerous ? Array.from(area.querySelectorAll('tbody tr')) : [];
    area.innerHTML = items.length === 0 ? '<p data-testid="NormalEmptyState">No downloads</p>' : `
      ${isGenerous ? '<div hidden><table data-testid="AssetsTable"></table></div>' : ''}
      <table data-testid="AssetsTable"><tbody>${items.map(row => `<tr>
        <th scope="row">${showPicture(row)} <a href="#">${row.sourceAssetId}</a>
          <p><span>${row.assetType}</span></p></th>
        <td>${row.dailyProductDownloads}</td><td>${row.dailyProductEarnings}</td>
      </tr>`).join('')}</tbody></table><div data-testid="EarningsDateDialogPagination"></div>`;
    area.querySelector('tbody')?.prepend(...fading);
    later(400, () => fading.forEach(row => row.remove()));
    const pager = area.querySelector<HTMLElement>('[data-testid="EarningsDateDialogPagination"]');
    if (pager) showPager(pager, number, pages, next => void loadItems(product, next));
  }

  /** Tells the next page's number before its rows are there. Until then, the old ones stay, or signs of loading take their place. */
  function showPager(area: HTMLElement, number: number, pages: number, show: (next: number) => void): void {
    if (pages === 1 && !isGenerous) return;
    const previous = isGenerous ? '<button aria-label="previous page">‹</button>' : '';
    const count = options.count.replace('NUMBER', String(number)).replace('PAGES', String(pages));
    const next = `<span data-testid="pagination-countTotal">${count}</span>
      <button aria-label="next page" ${number < pages ? '' : 'disabled'}>›</button>`;
    area.innerHTML = `<div data-testid="table-pagination">
      ${previous}<span>${isGenerous || number > 1 ? number : ''}</span>${isGenerous || number < pages ? next : ''}</div>`;
    const button = area.querySelector<HTMLElement>('[aria-label="next page"]');
    if (button) button.onclick = () => {
      area.querySelector('span')!.textContent = String(number + 1);
      if (!isGenerous) for (const cell of area.parentElement!.querySelectorAll('tbody :is(td, th)')) cell.textContent = '…';
      later(isGenerous ? 4000 : 300, () => show(number + 1));
    };
  }

  function showAdjustments(rows: AdjustmentRow[], number: number): void {
    const shown = rows.slice((number - 1) * 4, number * 4);
    const area = find('#tabpanel-Adjustments');
    area.innerHTML = shown.length === 0 ? isGenerous ? '<p data-testid="NormalEmptyState">No adjustments</p>' : '' : `
      <table><tbody>${shown.map(row => `<tr><th><a href="#">${row.sourceAssetId}</a></th><td>${row.adjustmentDate}</td>
        <td>${row.transactionDate}</td><td>${row.downloadAdjustment}</td><td>${row.adjustment}</td></tr>`).join('')}
        <tr><th>Total</th><td></td><td></td><td>-${rows.length}</td><td>-$1.20</td></tr>
      </tbody></table><div></div>${isGenerous ? `<table><caption>For example</caption>
        <tbody><tr><td>A picture</td><td>1/31/2020</td><td>1/1/2020</td><td>-1</td><td>-$0.25</td></tr></tbody></table>` : ''}`;
    const pager = area.querySelector<HTMLElement>('div');
    later(1500, () => pager && showPager(pager, number, Math.ceil(rows.length / 4), next => showAdjustments(rows, next)));
  }

  for (const tab of document.querySelectorAll<HTMLElement>('[role="tab"]')) {
    tab.onclick = async () => {
      find('#filters').replaceChildren();
      const rows = await ask<AdjustmentRow[]>('/earnings/adjustments');
      if (rows) later(700, () => showAdjustments(rows, 1));
    };
  }
  later(200, () => createFilter('year', years.map(year => ({ text: String(year), value: year }))));
  later(300, () => createFilter('month', options.monthNames.map((text, index) => ({ text, value: index + 1 }))));
  later(400, () => void showMonth());
  if (isGenerous) later(2000, () => { find('[data-testid="unpaidEarnings"]').textContent = `Unpaid earnings: ${options.balance}`; });
}
