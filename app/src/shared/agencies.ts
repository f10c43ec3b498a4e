export type AgencyId = 'adobe' | 'depositphotos' | 'dreamstime' | 'getty' | 'pond5' | 'shutterstock';

/** The agencies as the pages with analytics name and order them; the names are the same in every language. */
export const AGENCY_NAMES: Readonly<Record<AgencyId, string>> = {
  adobe: 'Adobe Stock',
  shutterstock: 'Shutterstock',
  getty: 'Getty / iStock',
  pond5: 'Pond5',
  depositphotos: 'Depositphotos',
  dreamstime: 'Dreamstime',
};

/** The order on the pages with analytics. */
export const AGENCY_ORDER = Object.keys(AGENCY_NAMES) as AgencyId[];

/** What filters offer. */
export const NAMED_AGENCIES = Object.entries(AGENCY_NAMES).map(([id, name]) => ({ id: id as AgencyId, name }));

/** What one agency is and where its sites are. */
export interface AgencyConfig {
  id: AgencyId;
  name: string;
  /** The agency's persistent browser session, which all of its windows share. */
  partition: string;
  loginUrl: string;
  /** The page that tells whether the session is signed in. */
  checkUrl: string;
  authenticatedHost: string;
  /** Absent: the host alone decides. */
  authenticatedPath?: string;
  /** Absent: the page's path must end with `authenticatedPath`, so that a language before it still counts. */
  authenticatedPathMode?: 'exact';
  /** Paths on `authenticatedHost` on which a successful sign-in can end; it is then sent to `checkUrl`. */
  redirectErrorPaths?: string[];
  /** Hosts that a sign-in passes through; it is then sent to `checkUrl`. */
  redirectHosts?: string[];
  useStandardUserAgent?: boolean;
  autoLogin: boolean;
  /** Take the place of the reader's own addresses. */
  portfolioUrl?: string;
  earningsUrl?: string;
}

export type AgencyTable = Record<AgencyId, AgencyConfig>;

export type AgencyStatus = 'loggedOut' | 'loggedIn' | 'checking' | 'error';

export interface AgencyState {
  /** The user has connected the agency. Only a logout ends that. */
  enabled: boolean;
  status: AgencyStatus;
  records: number;
  /** When the last complete refresh finished, UTC ISO 8601. */
  lastUpdate: string | null;
  /** The same time, or "never". */
  lastSync: string;
  /** The report of the last failed Getty Images run. */
  lastError?: unknown;
  /** Why the latest update has failed, as the user was told. */
  updateProblem?: string | null;
  /**
   * Whether an update has read, since the last login, whose account it is. Null: the site didn't tell it, and if the user
   * then starts another update, the account counts as the stored one.
   */
  isAccountKnown?: boolean | null;
  /** The account that seems to be signed in instead of the stored one: until the user decides, nothing is updated. */
  otherAccount?: OtherAccount | null;
}

export interface OtherAccount {
  /** Name and id; empty when the agency doesn't tell them. */
  name: string;
  /** What is stored of the account before it. */
  files: number;
  sales: number;
}

/** Whether the agency's session has ended. Its figures stay in sight until the user logs out. */
export function needsLogin({ enabled, status }: { enabled?: boolean; status?: string }): boolean {
  return enabled === true && status === 'loggedOut';
}

export type RuntimeState = Record<AgencyId, AgencyState>;

export interface AgencyProgress {
  stage: string;
  /** How much of `total` is done. It can be a fraction, as 2.5 of 12 months. */
  current: number | null;
  total: number | null;
  /** The month that is being read, YYYY-MM, of a reader that goes by months; or the year, YYYY. */
  month?: string;
  /** A whole number that never falls during a run. */
  percent: number;
}

/** The outcome of a session check, a sign-in or a sign-out. */
export interface SessionResult {
  success: boolean;
  sessionValid?: boolean;
  message?: string;
  state: AgencyState;
  error?: string;
}

export interface CredentialStatus {
  hasCredentials: boolean;
  username: string;
  /** Whether the agency has automatic sign-in. */
  supported: boolean;
}

export interface CredentialSaveResult {
  success: boolean;
  /** `notSaved`: the user is logged in, but with what was typed on the agency's own page. */
  status: 'verified' | 'verifiedWithUser' | 'notSaved' | 'invalid' | 'cancelled' | 'error' | 'noEncryption';
  message?: string;
  /** What keeps the agency from being reached, for the user. */
  advice?: string;
  state?: AgencyState;
}

export interface RefreshError {
  name: string;
  message: string;
  stage?: string;
  kind?: string | null;
  status?: number | null;
  endpoint?: string | null;
  expected?: string | null;
  found?: string | null;
  attempts?: number | null;
}

export interface ScrapeFailure {
  success: false;
  message: string;
  state: AgencyState;
  /** Absent when the run could not start. */
  error?: RefreshError;
  errorReport?: unknown;
}

export interface ScrapeSuccess {
  success: true;
  agencyId: AgencyId;
  /** The first import only sets the baselines of the notification rules. */
  notificationBaselineOnly: boolean;
  /** Some sales count for nothing until a later update gets their exchange rates. */
  areRatesMissing?: boolean;
  /** Sales were read, but the portfolio or the status of open items was not; `message` and `error` say why. */
  partial?: boolean;
  message?: string;
  error?: RefreshError;
  /** All that was read. Pages get the outcome without it: a first import can hold a million sales. */
  data?: Record<string, unknown>;
  state: AgencyState;
  [field: string]: unknown;
}

/** The outcome of one refresh of one agency. */
export type ScrapeResult = ScrapeFailure | ScrapeSuccess;
