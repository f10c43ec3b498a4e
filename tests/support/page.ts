import { readFile } from 'node:fs/promises';
import { after, afterEach } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import type { Browser, Page } from 'playwright-core';
import { getAgencies } from '../../app/src/main/agencies/agencies.ts';
import { getStartupStrings, readLocaleFile } from '../../app/src/main/common/translations.ts';
import { DEFAULT_SETTINGS } from '../../app/src/main/notifications/settings.ts';
import { type AgencyState, NAMED_AGENCIES } from '../../app/src/shared/agencies.ts';
import type { Api } from '../../app/src/shared/api.ts';
import type { Language } from '../../app/src/shared/application.ts';
import type { PortfolioOverview } from '../../app/src/shared/portfolio.ts';
import type { SalesStats } from '../../app/src/shared/salesStats.ts';
import type { UpdateApi } from '../../app/src/shared/updates.ts';
import { createTrendsReport } from './portfolioTrends.ts';
import { openBrowser } from './sharedBrowsers.ts';
import { createUploadReport } from './uploadStats.ts';

type Members = Api & UpdateApi;
type Answers = { [Member in keyof Members]?: (...args: any[]) => unknown };

export interface PageOptions {
  file?: 'index.html' | 'startup.html' | 'widget.html' | 'updates/index.html';
  /** What the main process answers; a failure thrown here reaches the page. The rest answers as after a fresh install. */
  answers?: Answers;
  /** Members that `api` lacks. */
  missing?: (keyof Api)[];
  storage?: Record<string, string>;
  /** When the page is opened; from then on the test can let its time pass. */
  openedAt?: Date;
}

export interface OpenedPage {
  page: Page;
  /** What the page asked and told the main process, in order. */
  calls: { member: string; args: any[] }[];
  /** What the page wrote to the developer log, failures that nothing caught included. */
  log: string[];
  /** Calls back what subscribed with this member. */
  push(member: keyof Members, ...payload: unknown[]): Promise<void>;
  /** The events of the shell so far, with their details. */
  readEvents(): Promise<[name: string, detail: any][]>;
  /** What can be seen of these elements, each as one line. */
  readTexts(selector: string): Promise<string[]>;
}

const renderer = new URL('../../dist/renderer/', import.meta.url);
const VIEWPORT = { width: 1440, height: 900 };
let browser: Promise<Browser> | undefined;

/** Tabs of tests that have ended: to open a page in one of them is a third of the work that a new one is. */
const freeTabs: Page[] = [];
/** How to give back what the running test has opened. */
let openTabs: (() => Promise<void>)[] = [];

afterEach(async () => {
  const tabs = openTabs;
  openTabs = [];
  await Promise.all(tabs.map(giveBack => giveBack()));
});
after(async () => (await browser)?.close());

/** Opens a built page of the application in a real browser, with a stand-in for the main process. */
export async function openPage(options: PageOptions = {}): Promise<OpenedPage> {
  const page = await takeTab(options);
  const answers: Answers = { ...freshInstall, ...options.answers };
  const calls: OpenedPage['calls'] = [];
  const log: string[] = [];
  page.on('console', message => log.push(message.text()));
  page.on('pageerror', error => log.push(String(error)));

  const connection = await page.exposeFunction('answerRequest', (member: keyof Members, args: unknown[]) => {
    calls.push({ member, args });
    return answers[member]?.(...args);
  });
  if (options.openedAt) await page.clock.install({ time: options.openedAt });
  const api = await page.addInitScript(installApi, options.missing ?? []);
  openTabs.push(async () => {
    page.removeAllListeners();
    await Promise.all([connection.dispose(), api.dispose(), page.unrouteAll()]);
    freeTabs.push(page);
  });
  await page.goto(new URL(options.file ?? 'index.html', renderer).href);
  return {
    page,
    calls,
    log,
    push: (member, ...payload) => page.evaluate(
      ([name, values]) => (window as any).subscribers[name]?.forEach((callback: any) => callback(...values)),
      [member, payload] as const,
    ),
    readEvents: () => page.evaluate(() => (window as any).events),
    readTexts: selector => page.evaluate(readVisibleTexts, selector),
  };
}

/** A tab with nothing but this in its storage. Its clock can still be that of an earlier test, when it gets its own time. */
async function takeTab({ storage = {}, openedAt }: PageOptions): Promise<Page> {
  const page = freeTabs.pop() ?? await openTab();
  await page.setViewportSize(VIEWPORT);
  // The pages share their storage with every other file. On a busy computer a page's own first look at it can come too
  // early and find nothing.
  await page.goto(new URL('js/appearance.js', renderer).href);
  const [isOnline, hasOwnClock] = await page.evaluate(entries => {
    localStorage.clear();
    Object.assign(localStorage, entries);
    return [navigator.onLine, Date.prototype.constructor === Date] as const;
  }, storage);
  if (isOnline && (hasOwnClock || openedAt)) return page;
  // Another clock, or no network, is there for good.
  await page.context().close();
  return takeTab({ storage, openedAt });
}

async function openTab(): Promise<Page> {
  browser ??= openBrowser();
  const context = await (await browser).newContext();
  // A computer that runs all tests at once takes its time.
  context.setDefaultTimeout(60_000);
  return context.newPage();
}

/** Waits for the next file that the page has saved, and takes it out of the calls. */
export async function takeSavedFile(calls: OpenedPage['calls']): Promise<{ name: string; content: Buffer }> {
  for (;;) {
    const index = calls.findIndex(({ member }) => member === 'saveFile');
    if (index !== -1) {
      const [name, content] = calls.splice(index, 1)[0]!.args;
      return { name, content: Buffer.from(content, 'base64') };
    }
    await sleep(20);
  }
}

/** Opens the main window's page and waits until the shell has started. */
export async function openShell(options: PageOptions = {}): Promise<OpenedPage> {
  const opened = await openPage(options);
  await opened.page.waitForFunction(() => (window as any).events.some(([name]: [string]) => name === 'app:ready'));
  return opened;
}

/** The modules are a copy beside the page's own, so they load their own texts. */
const stateModule = fileURLToPath(new URL('../../app/src/renderer/js/shell/state.ts', import.meta.url));

/** Gives an open page the exports of modules beside the test, as properties of its window. */
export async function importIntoPage(page: Page, test: string, ...modules: string[]): Promise<void> {
  const paths = [stateModule, ...modules.map(name => `./${name}`)];
  const { outputFiles } = await build({
    stdin: {
      contents: paths.map(path => `export * from ${JSON.stringify(path)};`).join(''),
      resolveDir: fileURLToPath(new URL('.', test)),
    },
    bundle: true, write: false, format: 'iife', globalName: 'modules', loader: { '.woff2': 'dataurl' },
  });
  await page.evaluate(`${outputFiles[0]!.text}; Object.assign(window, modules).loadApplicationState()`);
}

export function agencyState(changes: Partial<AgencyState> = {}): AgencyState {
  return { enabled: true, status: 'loggedIn', records: 0, lastUpdate: '2026-01-02T03:04:05.678Z', lastSync: 'never', ...changes };
}

const freshInstall: Answers = {
  loadPage: (name: string) => readFile(new URL(name, renderer), 'utf8'),
  getAppState: () => ({
    productName: 'Brindlemark', language: 'en', translations: readLocaleFile('en'), agencies: getAgencies(), runtimeState: {},
  }),
  getAppInfo: () => ({
    name: 'Brindlemark', version: '1.2.3', platform: 'linux', architecture: 'x64', runtime: '20.1.0', engine: '156.0.1',
  }),
  setLanguage: (language: Language) => ({ language, translations: readLocaleFile(language) }),
  getStartupStrings,
  getDesktopWidgetSettings: () => ({ visible: false }),
  getDashboardData: () => ({
    appName: 'Brindlemark', currency: 'USD', totals: { today: 0, week: 0, month: 0, balance: 0 }, earningsTrend: [],
    latestSales: [], portfolioPulse: { activeAssets: 0, salesThisMonth: 0, uploadsThisMonth: 0 }, agencies: [],
  }),
  getDashboardGoals: () => [],
  getNotifications: () => ({ unread: 0, items: [] }),
  getNotificationSettings: () => DEFAULT_SETTINGS,
  getGoalsOverview: () => ({
    summary: {
      asOf: '2026-01-02', estimateAvailable: false, uniqueFiles: 0,
      portfolioCategories: { total: 0, photos: 0, videos: 0, aiPhotos: 0, aiVideos: 0 },
    },
    goals: [],
  }),
  getSalesAnalytics: () => ({
    currency: 'USD', granularity: 'daily', updatedAt: null, series: [],
    kpis: { earnings: 0, downloads: 0, rpd: 0, rpi: 0, sellingAssets: 0 },
  }),
  getSales2Assets: () => ({ total: 0, page: 1, pageSize: 20, summary: { earnings: 0, downloads: 0, rpd: 0 }, items: [] }),
  getHotSalesOverview: () => ({
    view: 'first', period: '12m', agency: 'all', media: 'all', metric: 'earnings', limit: 10, months: [],
    waiting: { fast: 0, slow: 0, barMax: 1 },
  }),
  getSalesStats: () => createSalesStats(),
  getPortfolioHealth: () => createTrendsReport(),
  getPortfolioOverview: () => createPortfolioOverview(),
  getPortfolioDistributions: (agency = 'all') => ({ agency, assetCount: 0, cards: [] }),
  getUploadStats: () => createUploadReport(),
  getKeywordAnalysis: () => ({
    generatedAt: '2026-01-02T09:00:00.000Z', agencies: [], cloudPeriod: 'year', cloud: [], rows: [],
    pagination: { page: 1, pageSize: 25, total: 0, pageCount: 1 },
    monthly: {
      years: [], selectedYear: 'all', latestMonth: 0,
      leaders: Array.from({ length: 12 }, (_, month) => ({ month, downloads: 0, rows: [] })),
    },
    summary: { assets: 0, keywords: 0, eligibleKeywords: 0 },
  }),
  getCollectionProjects: () => [],
  getRankTrackingOverview: () => ({ trackers: [], summary: { active: 0, scheduled: 0, nextRunAt: null }, queue: {} }),
  getSalesStatsMap: () => '<svg xmlns="http://www.w3.org/2000/svg"/>',
};

/** A portfolio without items. */
export function createPortfolioOverview(): PortfolioOverview {
  const counts = {
    total: 0, photos: 0, illustrations: 0, vectors: 0, videos: 0, aiPhotos: null, aiVideos: null, scrapedAt: null,
  };
  return {
    agencies: NAMED_AGENCIES.map(agency => ({
      ...agency, artistName: null, contributorId: null, lifetimeEarnings: null, lifetimeDownloads: null, counts, lastSync: null,
      links: { profile: '', earnings: '', downloads: '', portfolio: '' },
    })),
    overlap: {
      matchableUniqueAssets: 0,
      unmatchedAssetRecords: 0,
      coverage: { one: 0, two: 0, three: 0, four: 0 },
      agencies: NAMED_AGENCIES.map(agency => ({
        ...agency, stored: 0, matchable: 0, unmatched: 0, exclusive: 0, shared: 0, partners: {}, reported: 0,
        missingFromDatabase: 0,
      })),
    },
  };
}

/** Sales statistics of nothing but what the test gives. */
export function createSalesStats(stats: Partial<SalesStats> = {}): SalesStats {
  const unknown = { known: 0, total: 0, percent: 0 };
  return {
    generatedAt: '2026-01-02T03:04:05.678Z',
    agencies: NAMED_AGENCIES,
    filters: { period: 'all', agency: 'all', assetType: 'all' },
    kpis: { sales: 0, earnings: 0, averageSale: 0, medianSale: 0, rpd: 0 },
    productTypes: [],
    licensesByAgencyAndMedia: {} as SalesStats['licensesByAgencyAndMedia'],
    countries: [],
    media: [],
    dimensionsByMedia: { image: [], video: [] },
    fps: [],
    duration: [],
    fileSizes: [],
    saleValues: [],
    unattributed: [],
    unattributedDetails: [],
    coverages: { geography: unknown, dimensions: unknown, fps: unknown, duration: unknown, fileSize: unknown },
    trends: [],
    trendGranularity: 'month',
    ...stats,
  };
}

/** Runs in the page, at one go: what is found first and read later may have been drawn anew in between. */
function readVisibleTexts(selector: string): string[] {
  return [...document.querySelectorAll<HTMLElement>(selector)]
    .filter(element => element.checkVisibility({ visibilityProperty: true }) && element.getClientRects().length > 0)
    .map(element => element.innerText.replace(/\s+/g, ' ').trim());
}

/** Runs in the page. */
function installApi(missing: string[]): void {
  const page = window as any;
  // Blurred, a page is several times the work to draw where no graphics card does it.
  const sharp = new CSSStyleSheet();
  sharp.replaceSync('*, ::backdrop { backdrop-filter: none !important }');
  document.adoptedStyleSheets = [sharp];
  page.subscribers = {};
  page.api = page.updateApi = new Proxy({}, {
    get: (_target, member) => {
      if (typeof member !== 'string' || missing.includes(member)) return undefined;
      if (/^on[A-Z]/.test(member)) return (callback: unknown) => (page.subscribers[member] ??= []).push(callback);
      return (...args: unknown[]) => page.answerRequest(member, args);
    },
  });

  page.events = [];
  const names = ['ready', 'page-changed', 'data-invalidated', 'agency-state-changed', 'agency-batch-state-changed'];
  for (const name of names) {
    window.addEventListener(`app:${name}`, event => page.events.push([`app:${name}`, (event as CustomEvent).detail]));
  }
}
