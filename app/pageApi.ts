import type { BridgePort } from './src/platform/types.ts';
import {
  type Api, type RequestMembers, requestMembers, type SubscriptionMembers, subscriptionMembers,
} from './src/shared/api.ts';
import type { Messages, Pushes, Reply, RequestName, Requests } from './src/shared/requests.ts';

/** The reads for which the start-up gate holds the main window back. */
const startupReadChannels: ReadonlySet<RequestName> = new Set<RequestName>([
  'app:get-state', 'app:get-info', 'app:load-page', 'dashboard:get-data', 'sales:get-analytics', 'sales2:get-assets',
  'portfolio:get-overview', 'portfolio:get-distributions', 'uploads:get-stats', 'sales-health:get', 'sales-stats:get',
  'sales-stats:get-map', 'keywords:get-analysis', 'keywords:get-details', 'keywords:get-seasonality',
  'keywords:get-themes', 'keywords:get-theme-examples', 'hot-sales:get-overview', 'rank-tracking:get-overview',
  'rank-tracking:get-details', 'rank-tracking:get-queue', 'collections:list', 'collections:get',
  'notifications:get-settings', 'notifications:list',
]);

export function createApi(port: BridgePort): Api {
  let startupRequestSequence = 0;
  let captureStartupReads = true;

  function invoke<Name extends RequestName>(channel: Name, ...args: Parameters<Requests[Name]>): Promise<Reply<Name>> {
    const request = () => port.request(channel, ...args) as Promise<Reply<Name>>;
    if (!captureStartupReads || !startupReadChannels.has(channel)) return request();
    const readId = `startup-${++startupRequestSequence}`;
    send('app:startup-request-start', readId);
    return request().finally(() => send('app:startup-request-finish', readId));
  }

  function send<Name extends keyof Messages>(channel: Name, ...args: Messages[Name]): void {
    port.send(channel, ...args);
  }

  // Each subscription has a listener of its own, so that ending one leaves another of the same callback.
  function subscribe<Name extends keyof Pushes>(
    channel: Name, callback: (...payload: Pushes[Name]) => void,
  ): () => void {
    return port.subscribe(channel, (...payload) => callback(...(payload as Pushes[Name])));
  }

  return {
    ...mapMembers<RequestMembers>(requestMembers, channel => (...args: never) => invoke(channel, ...args)),
    ...mapMembers<SubscriptionMembers>(subscriptionMembers, channel => (callback: never) => subscribe(channel, callback)),

    finishStartupPreload() {
      if (!captureStartupReads) return;
      captureStartupReads = false;
      send('app:startup-preload-finished');
    },
    reportStartupPageLoaded: page => send('app:startup-page-loaded', page),
    onStartupProgress: callback => {
      if (typeof callback !== 'function') return () => {};
      return subscribe('app:startup-progress', pages => callback(Array.isArray(pages) ? pages : []));
    },
    onUpdateAvailable: callback =>
      typeof callback === 'function' ? subscribe('app:update-available', callback) : () => {},

    setDesktopWidgetVisible: visible => invoke('desktop-widget:set-visible', visible === true),
    setDesktopWidgetTheme: theme => send('desktop-widget:set-theme', theme),
    onDesktopWidgetDataChanged: callback => subscribe('desktop-widget:data-changed', () => callback()),

    scrapeAgency: (agencyId, options = {}) => invoke('agency:scrape', agencyId, options),
    setGoalDashboardVisible: (goalId, visible) => invoke('goals:set-dashboard-visible', goalId, visible === true),
    onNotificationsChanged: callback => subscribe('notifications:changed', () => callback()),
  };
}

function mapMembers<Members>(
  channels: Record<string, string>, createMember: (channel: never) => unknown,
): Members {
  const members = Object.entries(channels).map(([name, channel]) => [name, createMember(channel as never)]);
  return Object.fromEntries(members) as Members;
}
