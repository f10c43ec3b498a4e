import type { AgencyId, AgencyStatus } from './agencies.ts';

/** Everything that the dashboard and the desktop widget show. Money is in US dollars. */
export interface DashboardData {
  appName: string;
  currency: string;
  totals: EarningsTotals;
  /** Connected agencies only, by day and then agency; days and agencies without sales have no row. */
  earningsTrend: EarningsTrendRow[];
  /** At most five, newest first. */
  latestSales: DashboardSale[];
  portfolioPulse: PortfolioPulse;
  /** Every agency of the application, in its order. */
  agencies: DashboardAgency[];
}

interface EarningsTotals {
  today: number;
  /** Since Monday. */
  week: number;
  month: number;
  balance: number;
}

export interface DashboardTotals extends EarningsTotals {
  currency: string;
}

export interface AgencyValues extends EarningsTotals {
  todayDownloads: number;
  weekDownloads: number;
  monthDownloads: number;
}

export interface DashboardAgency {
  id: AgencyId;
  name: string;
  enabled: boolean;
  status: AgencyStatus | 'unknown';
  /** When the last complete refresh finished; before the first one a text that is no date, or null. */
  lastUpdate: string | null;
  /** The same value. */
  lastSync: string | null;
  values: AgencyValues;
}

export interface DashboardSale {
  id: number;
  title: string;
  agency: string;
  amount: number;
  /** The date as the agency gave it, with or without a time of day. */
  soldAt: string;
  thumbnail: string | null;
  originalFilename: string | null;
  mediaType: string | null;
  /** A payout for the whole account, which belongs to no item. */
  isSyntheticPayout: boolean;
}

export interface PortfolioPulse {
  activeAssets: number;
  salesThisMonth: number;
  uploadsThisMonth: number;
}

/** What one agency's sales earned on one day. */
export interface EarningsTrendRow {
  /** YYYY-MM-DD. */
  date: string;
  agency: string;
  amount: number;
}
