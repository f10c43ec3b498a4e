import type {
  AgencyId, AgencyProgress, AgencyState, CredentialSaveResult, CredentialStatus, ScrapeResult, SessionResult,
} from './agencies.ts';
import type {
  AgencyRefreshFailure, AppInfo, DesktopWidgetSettings, Dictionary, InitialAppState, Language, LanguageChange,
  LicenseKey, StartupPage, SupportReply, SupportReport, ThemeName, UpdateCheckResult, WidgetTexts,
} from './application.ts';
import type {
  CollectionAssetPage, CollectionAssetQuery, CollectionDetail, CollectionInput, CollectionProject,
} from './collections.ts';
import type { DashboardData } from './dashboard.ts';
import type { DashboardGoalCard, GoalInput, GoalsOverview } from './goals.ts';
import type { FirstSaleItem, HotSalesFilesQuery, HotSalesOverview, HotSalesQuery } from './hotSales.ts';
import type {
  KeywordAnalysisResult, KeywordDetails, KeywordDetailsQuery, KeywordQuery, KeywordSeasonality, KeywordSeasonalityQuery,
} from './keywords.ts';
import type { KeywordThemeState, ThemeExample } from './keywordThemes.ts';
import type { NotificationList, NotificationSettings, NotificationTest } from './notifications.ts';
import type {
  PortfolioAssetDetails, PortfolioDistributions, PortfolioOverview, PortfolioSearchPage, PortfolioSearchQuery,
} from './portfolio.ts';
import type { ChartPdfExportRequest, PortfolioTrendsQuery, PortfolioTrendsReport } from './portfolioTrends.ts';
import type {
  AgencyTaskQueue, OfflineRunResult, RankTracker, RankTrackerDetails, RankTrackingAsset, RankTrackingOverview,
  ScheduleSettings, TrackerOptions, TrackerSettings,
} from './rankTracking.ts';
import type { SalesAnalyticsData, SalesAnalyticsFilters, SalesExportPayload } from './sales.ts';
import type {
  SalesStats, SalesStatsQuery, UnattributedPayoutsExport, UnattributedPayoutsQuery,
} from './salesStats.ts';
import type { SoldFileDetails, SoldFileDetailsQuery, SoldFilesPage, SoldFilesQuery } from './soldFiles.ts';
import type { UpdatePushes, UpdateRequests } from './updates.ts';
import type { UploadStatsQuery, UploadStatsReport } from './uploadStats.ts';

/**
 * Everything that passes between the pages and the main process: the one place from which the bridge, the handlers
 * and the pages are typed.
 */

type Query = Record<string, unknown>;

interface Exported {
  canceled: boolean;
}

interface ApplicationRequests {
  'app:get-state': () => InitialAppState;
  'app:get-info': () => AppInfo;
  'app:get-startup-strings': (language: string) => Dictionary;
  'app:set-language': (language: Language) => LanguageChange;
  'app:check-for-updates': () => { status: UpdateCheckResult };
  'app:copy-text': (text: string) => boolean;
  /** The content is in Base64. */
  'app:save-file': (name: string, content: string) => Exported;
  'app:open-license-source': (key: LicenseKey) => boolean;
  'app:load-page': (name: string) => string;
  'support:send': (report: SupportReport) => SupportReply;
  'support:get-recent-agency-refresh-error': () => AgencyRefreshFailure | null;
}

interface WidgetRequests {
  'desktop-widget:get-settings': () => DesktopWidgetSettings;
  'desktop-widget:set-visible': (visible: boolean) => DesktopWidgetSettings;
  'desktop-widget:get-data': () => DashboardData;
  'desktop-widget:get-theme': () => ThemeName;
  'desktop-widget:get-translations': () => WidgetTexts;
}

interface AgencyRequests {
  'agency:login': (agencyId: AgencyId) => SessionResult;
  'agency:save-credentials': (agencyId: AgencyId, username: string, password: string) => CredentialSaveResult;
  'agency:credential-status': (agencyId: AgencyId) => CredentialStatus;
  'agency:clear-credentials': (agencyId: AgencyId) => { success: true };
  'agency:logout': (agencyId: AgencyId) => SessionResult;
  'agency:check-session': (agencyId: AgencyId) => SessionResult;
  'agency:show-login': (agencyId: AgencyId) => void;
  'agency:start-anew': (agencyId: AgencyId) => AgencyState;
  'agency:scrape': (agencyId: AgencyId, options: Query) => ScrapeResult;
}

interface SalesRequests {
  'dashboard:get-data': () => DashboardData;
  'sales:get-analytics': (filters?: SalesAnalyticsFilters) => SalesAnalyticsData;
  'sales2:get-assets': (query?: SoldFilesQuery) => SoldFilesPage;
  'sales2:get-asset-details': (query: SoldFileDetailsQuery) => SoldFileDetails | null;
  'sales2:export-history': (payload: SalesExportPayload) => Exported;
  'sales2:open-agency-asset': (address: string) => boolean;
  'sales-stats:get': (query?: SalesStatsQuery) => SalesStats;
  'sales-stats:export-unattributed': (query: UnattributedPayoutsQuery) => UnattributedPayoutsExport;
  'sales-stats:get-map': () => string;
  'hot-sales:get-overview': (query?: HotSalesQuery) => HotSalesOverview;
  'hot-sales:get-files': (query: HotSalesFilesQuery) => FirstSaleItem[];
}

interface PortfolioRequests {
  'portfolio:get-overview': () => PortfolioOverview;
  'portfolio:get-distributions': (agencyId?: AgencyId | 'all') => PortfolioDistributions;
  'portfolio:search-assets': (query: PortfolioSearchQuery) => PortfolioSearchPage;
  'portfolio:get-asset-details': (query: { key: string }) => PortfolioAssetDetails | null;
  'portfolio:export': (options: { agencyId: AgencyId; format: 'csv' }) => Exported;
  'portfolio:export-all': () => Exported;
  'uploads:get-stats': (query?: UploadStatsQuery) => UploadStatsReport;
  'sales-health:get': (query?: PortfolioTrendsQuery) => PortfolioTrendsReport;
  'sales-health:export-pdf': (chart: ChartPdfExportRequest) => Exported;
}

interface KeywordRequests {
  'keywords:get-analysis': (query?: KeywordQuery) => KeywordAnalysisResult;
  'keywords:get-details': (query: KeywordDetailsQuery) => KeywordDetails | null;
  'keywords:get-seasonality': (query: KeywordSeasonalityQuery) => KeywordSeasonality;
  'keywords:get-themes': () => KeywordThemeState;
  'keywords:get-theme-examples': (themeId: number) => ThemeExample[];
  'keywords:calculate-themes': () => KeywordThemeState;
  'keywords:export': (query?: KeywordQuery) => Exported;
  'rank-tracking:get-overview': () => RankTrackingOverview & { queue: AgencyTaskQueue };
  'rank-tracking:resolve-asset': (query: { value: string; agencies?: AgencyId[] }) => RankTrackingAsset | null;
  'rank-tracking:create': (settings: TrackerSettings) => RankTracker;
  'rank-tracking:get-details': (trackerId: string) => RankTrackerDetails | null;
  'rank-tracking:update-schedule': (trackerId: string, schedule: ScheduleSettings) => RankTracker | null;
  'rank-tracking:update-options': (trackerId: string, options: TrackerOptions) => RankTracker | null;
  'rank-tracking:delete': (trackerId: string) => boolean;
  /** Null when the tracker was deleted during its run. */
  'rank-tracking:run': (trackerId: string) => RankTrackerDetails | OfflineRunResult | null;
  'rank-tracking:get-queue': () => AgencyTaskQueue;
}

interface PlanningRequests {
  'goals:get-overview': () => GoalsOverview;
  'goals:get-dashboard': () => DashboardGoalCard[];
  'goals:set-dashboard-visible': (goalId: number, visible: boolean) => boolean;
  'goals:create': (settings: GoalInput) => number;
  'goals:update': (goalId: number, settings: GoalInput) => number;
  'goals:delete': (goalId: number) => boolean;
  'collections:list': () => CollectionProject[];
  'collections:get': (collectionId: number) => CollectionDetail | null;
  'collections:search-assets': (query?: CollectionAssetQuery) => CollectionAssetPage;
  'collections:create': (settings: CollectionInput) => CollectionDetail;
  'collections:update': (collectionId: number, settings: CollectionInput) => CollectionDetail;
  'collections:delete': (collectionId: number) => { deleted: boolean };
}

interface NotificationRequests {
  'notifications:get-settings': () => NotificationSettings;
  'notifications:save-settings': (settings: NotificationSettings) => NotificationSettings;
  'notifications:list': (options?: { limit?: number }) => NotificationList;
  'notifications:mark-read': (id?: string | null) => NotificationList;
  'notifications:clear': () => boolean;
  'notifications:test': () => NotificationTest;
}

/** Requests of the pages: each gets one reply or fails. */
export interface Requests extends
  ApplicationRequests, WidgetRequests, AgencyRequests, SalesRequests, PortfolioRequests, KeywordRequests,
  PlanningRequests, NotificationRequests, UpdateRequests {}

/** Messages of the pages that nobody answers. */
export interface Messages {
  'app:startup-request-start': [readId: string];
  'app:startup-request-finish': [readId: string];
  'app:startup-preload-finished': [];
  'app:startup-page-loaded': [page: StartupPage];
  'desktop-widget:set-theme': [theme: ThemeName];
}

/** Messages of the main process to the pages. */
export interface Pushes extends UpdatePushes {
  'app:startup-progress': [pages: StartupPage[]];
  'app:update-available': [version: string];
  'app:full-screen-entered': [];
  /** What is wrong with the computer. */
  'app:trouble': [message: string];
  'desktop-widget:data-changed': [];
  'desktop-widget:theme-changed': [theme: ThemeName];
  'desktop-widget:translations-changed': [texts: WidgetTexts];
  'desktop-widget:visibility-changed': [settings: DesktopWidgetSettings];
  /** `progress` is null when the run is over. */
  'agency:progress': [message: { agencyId: AgencyId; progress: AgencyProgress | null }];
  'notifications:changed': [];
  /** The page that the clicked notification leads to. */
  'notifications:navigate': [route: string];
}

export type RequestName = keyof Requests;
export type Reply<Name extends RequestName> = ReturnType<Requests[Name]>;
