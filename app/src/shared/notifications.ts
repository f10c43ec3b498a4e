export type NotificationType =
  | 'collection' | 'asset-milestone' | 'portfolio-milestone' | 'agency-earnings' | 'revenue-change'
  | 'portfolio-health' | 'best-seller' | 'keyword-visibility' | 'agency-problem' | 'test';

export interface NotificationItem {
  id: string;
  type: NotificationType;
  /** Both in the language that the user had when it was created. */
  title: string;
  body: string;
  /** The page that it leads to. */
  route: string | null;
  data: Record<string, unknown>;
  createdAt: string;
  read: boolean;
}

export interface NotificationList {
  /** Of the whole history, not only of the listed ones. */
  unread: number;
  /** The newest first. */
  items: NotificationItem[];
}

type Milestones = { enabled: boolean; step: number };

/** What becomes a notification: each rule with its switch and its values. */
export interface NotificationSettings {
  /** There is no switch for all rules together. */
  enabled: true;
  nativeEnabled: boolean;
  collectionBreakEven: { enabled: boolean; approachingEnabled: boolean; approachingPercent: number };
  newBestSeller: { enabled: boolean; metric: 'earnings' | 'downloads'; period: 'month' | 'lifetime' };
  assetMilestones: { enabled: boolean; earnings: number[]; downloads: number[] };
  revenueChange: {
    enabled: boolean; monthly: boolean; halfYearly: boolean; percentage: number; minimumAmount: number;
  };
  portfolioHealth: { enabled: boolean; thresholds: number[] };
  keywordVisibility: { enabled: boolean; declinePercentage: number };
  agencyEarnings: { enabled: boolean; mode: 'always' | '50' | '100' | 'custom'; customAmount: number };
  portfolioSize: Milestones;
  lifetimeEarnings: Milestones;
  lifetimeDownloads: Milestones;
}

export type NotificationRule = Exclude<keyof NotificationSettings, 'enabled' | 'nativeEnabled'>;

export interface NotificationTest {
  stored: boolean;
  nativeSupported: boolean;
  nativeEnabled: boolean;
  nativeAttempted: boolean;
}
