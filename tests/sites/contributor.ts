import type { AgencyId } from '../../app/src/shared/agencies.ts';
import { type Account, createAccount } from './contributor/accounts.ts';
import { type StockFile, createFiles } from './contributor/files.ts';

export { type Item, type Payment, type Sale, type Stage, getStage } from './contributor/accounts.ts';
export type { FileKind, StockFile } from './contributor/files.ts';

export interface Contributor {
  name: string;
  now: number;
  /** Newest first. */
  files: StockFile[];
  getAccount(agencyId: AgencyId): Account;
}

export interface ContributorOptions {
  seed?: number;
  /** The day of the first upload. */
  since?: string;
  now?: number;
  filesPerWeek?: number;
  /** How often a file sells in a year at Adobe Stock, on average; less often elsewhere. */
  salesPerFile?: number;
  /** How many days of files are uploaded together. 0: each file as soon as it is ready. */
  uploadDays?: number;
  /** The share of files that get another title or other keywords later, and of items that are taken down. */
  changed?: number;
  /** The days on which the contributor joined the agencies, where it was not the first. */
  joined?: Partial<Record<AgencyId, string>>;
}

/**
 * An invented contributor at six agencies. Created with a later `now`, it has the same past, and what has happened since.
 */
export function createContributor({
  seed = 1, since = '2025-01-01', now = Date.now(), filesPerWeek = 5, salesPerFile = 4, uploadDays = 0, changed = 0,
  joined = {},
}: ContributorOptions = {}): Contributor {
  const files = createFiles({ seed, start: Date.parse(since), now, filesPerWeek, changed });
  const accounts = new Map<AgencyId, Account>();

  function getAccount(agencyId: AgencyId): Account {
    const start = Date.parse(joined[agencyId] ?? since);
    const account = accounts.get(agencyId)
      ?? createAccount({ agencyId, files, seed, start, now, salesPerFile, uploadDays, changed });
    accounts.set(agencyId, account);
    return account;
  }

  return { name: 'Ada Example', now, files: files.toReversed(), getAccount };
}
