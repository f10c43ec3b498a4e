import type { AgencyConfig, RefreshError } from '../../shared/agencies.ts';
import type { Clock } from '../common/clock.ts';
import type { AssetSyncState } from '../database/records.ts';
import type { DetailsReading } from '../scraper/items/details.ts';
import type { ScrapeWindow } from '../scraper/pages/scrapeWindow.ts';
import type { AgencyReader } from '../scraper/readers.ts';
import type { ProgressReporter } from './progress.ts';

/** What every step of one run works with. */
export interface RefreshRun {
  startedAt: string;
  agency: AgencyConfig;
  reader: AgencyReader;
  scrapeWindow: ScrapeWindow;
  /** The stored items as they were when the run began. */
  assetState: AssetSyncState;
  isScanDue: boolean;
  /** An update has got stuck at the files. Another attempt can take minutes, or hours in a first import: the sales must not wait for it. */
  areFilesLast: boolean;
  isUnattended: boolean;
  /** Whether the update begins once more, with a login, when the site asks for one. */
  canBeginAnew?: boolean;
  /** The day on which the update began: all of it belongs to this day. */
  today: string;
  details: DetailsReading;
  /** The steps that have failed. */
  failures: RefreshError[];
  /** Why the site has refused something, for a report. */
  refusals: RefreshError[];
  clock: Clock;
  report: ProgressReporter;
}
