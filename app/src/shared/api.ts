import type { StartupPage, ThemeName } from './application.ts';
import type { Pushes, Reply, RequestName, Requests } from './requests.ts';

/** Members of `api` that send their arguments as they are and answer with the reply. */
export const requestMembers = {
  getStartupStrings: 'app:get-startup-strings',
  copyText: 'app:copy-text',
  saveFile: 'app:save-file',
  openLicenseSource: 'app:open-license-source',
  getAppState: 'app:get-state',
  getAppInfo: 'app:get-info',
  setLanguage: 'app:set-language',
  checkForUpdates: 'app:check-for-updates',
  loadPage: 'app:load-page',

  sendSupportReport: 'support:send',
  getRecentAgencyRefreshError: 'support:get-recent-agency-refresh-error',

  getDesktopWidgetSettings: 'desktop-widget:get-settings',
  getDesktopWidgetData: 'desktop-widget:get-data',
  getDesktopWidgetTheme: 'desktop-widget:get-theme',
  getDesktopWidgetTranslations: 'desktop-widget:get-translations',

  loginAgency: 'agency:login',
  saveAgencyCredentials: 'agency:save-credentials',
  getAgencyCredentialStatus: 'agency:credential-status',
  clearAgencyCredentials: 'agency:clear-credentials',
  logoutAgency: 'agency:logout',
  checkAgencySession: 'agency:check-session',
  showLoginWindow: 'agency:show-login',
  startAgencyAnew: 'agency:start-anew',

  getDashboardData: 'dashboard:get-data',
  getSalesAnalytics: 'sales:get-analytics',
  getSales2Assets: 'sales2:get-assets',
  getSales2AssetDetails: 'sales2:get-asset-details',
  exportSales2History: 'sales2:export-history',
  openAgencyAsset: 'sales2:open-agency-asset',
  getSalesStats: 'sales-stats:get',
  exportUnattributedPayouts: 'sales-stats:export-unattributed',
  getSalesStatsMap: 'sales-stats:get-map',
  getHotSalesOverview: 'hot-sales:get-overview',
  getHotSalesFiles: 'hot-sales:get-files',
  getPortfolioOverview: 'portfolio:get-overview',
  getPortfolioDistributions: 'portfolio:get-distributions',
  searchPortfolioAssets: 'portfolio:search-assets',
  getPortfolioAssetDetails: 'portfolio:get-asset-details',
  exportAgencyPortfolio: 'portfolio:export',
  exportAllUniquePortfolio: 'portfolio:export-all',
  getUploadStats: 'uploads:get-stats',
  getPortfolioHealth: 'sales-health:get',
  exportPortfolioHealthPdf: 'sales-health:export-pdf',

  getKeywordAnalysis: 'keywords:get-analysis',
  getKeywordDetails: 'keywords:get-details',
  getKeywordSeasonality: 'keywords:get-seasonality',
  getKeywordThemes: 'keywords:get-themes',
  getKeywordThemeExamples: 'keywords:get-theme-examples',
  calculateKeywordThemes: 'keywords:calculate-themes',
  exportKeywordAnalysis: 'keywords:export',
  getRankTrackingOverview: 'rank-tracking:get-overview',
  resolveRankTrackingAsset: 'rank-tracking:resolve-asset',
  createRankTracker: 'rank-tracking:create',
  getRankTrackerDetails: 'rank-tracking:get-details',
  updateRankTrackerSchedule: 'rank-tracking:update-schedule',
  updateRankTrackerOptions: 'rank-tracking:update-options',
  deleteRankTracker: 'rank-tracking:delete',
  runRankTracker: 'rank-tracking:run',
  getRankTrackingQueue: 'rank-tracking:get-queue',

  getGoalsOverview: 'goals:get-overview',
  getDashboardGoals: 'goals:get-dashboard',
  createGoal: 'goals:create',
  updateGoal: 'goals:update',
  deleteGoal: 'goals:delete',
  getCollectionProjects: 'collections:list',
  getCollectionProject: 'collections:get',
  searchCollectionAssets: 'collections:search-assets',
  createCollectionProject: 'collections:create',
  updateCollectionProject: 'collections:update',
  deleteCollectionProject: 'collections:delete',
  getNotificationSettings: 'notifications:get-settings',
  saveNotificationSettings: 'notifications:save-settings',
  getNotifications: 'notifications:list',
  markNotificationsRead: 'notifications:mark-read',
  clearNotifications: 'notifications:clear',
  testNotification: 'notifications:test',
} as const satisfies Record<string, RequestName>;

/** Members of `api` that call back with the push's payload as it arrives. */
export const subscriptionMembers = {
  onFullScreenEntered: 'app:full-screen-entered',
  onTrouble: 'app:trouble',
  onDesktopWidgetThemeChanged: 'desktop-widget:theme-changed',
  onDesktopWidgetTranslationsChanged: 'desktop-widget:translations-changed',
  onDesktopWidgetVisibilityChanged: 'desktop-widget:visibility-changed',
  onAgencyProgress: 'agency:progress',
  onNotificationNavigate: 'notifications:navigate',
} as const satisfies Record<string, keyof Pushes>;

type Request<Name extends RequestName> = (...args: Parameters<Requests[Name]>) => Promise<Reply<Name>>;

/** Returns the function that ends the subscription. */
type Subscription<Name extends keyof Pushes> = (callback: (...payload: Pushes[Name]) => void) => () => void;

export type RequestMembers = { [Member in keyof typeof requestMembers]: Request<(typeof requestMembers)[Member]> };

export type SubscriptionMembers = {
  [Member in keyof typeof subscriptionMembers]: Subscription<(typeof subscriptionMembers)[Member]>;
};

/** What a page of the application's own windows reaches outside itself: `window.api`. */
export interface Api extends RequestMembers, SubscriptionMembers {
  /** Says that the first reads of the start-up pages are on their way. Only the first call counts. */
  finishStartupPreload(): void;
  reportStartupPageLoaded(page: StartupPage): void;
  onStartupProgress: Subscription<'app:startup-progress'>;
  onUpdateAvailable: Subscription<'app:update-available'>;
  setDesktopWidgetVisible: Request<'desktop-widget:set-visible'>;
  setDesktopWidgetTheme(theme: ThemeName): void;
  onDesktopWidgetDataChanged: Subscription<'desktop-widget:data-changed'>;
  scrapeAgency(
    agencyId: Parameters<Requests['agency:scrape']>[0],
    options?: Parameters<Requests['agency:scrape']>[1],
  ): Promise<Reply<'agency:scrape'>>;
  setGoalDashboardVisible: Request<'goals:set-dashboard-visible'>;
  onNotificationsChanged: Subscription<'notifications:changed'>;
}

declare global {
  interface Window {
    api: Api;
  }
}
