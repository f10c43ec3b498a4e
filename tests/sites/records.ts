import type { SubmissionBatch } from '../../app/src/main/database/assetDb/submissionBatches.ts';
import type { NormalizedSubmission } from '../../app/src/main/database/assetDb/submissionsStore.ts';
import type { AccountSummary, BalanceValue, PortfolioSnapshot, RawAssetRecord, RawEarningsTransaction } from '../../app/src/main/database/records.ts';
import type { AgencyId } from '../../app/src/shared/agencies.ts';
import { createAdobeRecords } from './records/adobe.ts';
import { createDepositphotosRecords } from './records/depositphotos.ts';
import { createDreamstimeRecords } from './records/dreamstime.ts';
import { createGettyRecords } from './records/getty.ts';
import { createPond5Records } from './records/pond5.ts';
import { createShutterstockRecords } from './records/shutterstock.ts';
import type { SiteFacts } from './records/values.ts';

/**
 * What the agency's reader hands over when it has read everything on the site. The sites' pages are made from the same
 * modules, which therefore import no reader: when a reader is loaded, the addresses of the sites must be known.
 */
export interface AgencyRecords {
  accountSummary: AccountSummary;
  portfolio: PortfolioSnapshot;
  /** The items that are online, newest first. */
  assets: RawAssetRecord[];
  /** Stand for the items that account-level payments don't have. */
  accountAssets?: RawAssetRecord[];
  /** The items in every state. */
  submissions: NormalizedSubmission[];
  /** Where submissions come in batches, those that are stored as read. */
  batches?: SubmissionBatch[];
  transactions: RawEarningsTransaction[];
  balance: BalanceValue | null;
}

const creators: Record<AgencyId, (site: SiteFacts) => AgencyRecords> = {
  adobe: createAdobeRecords,
  pond5: createPond5Records,
  depositphotos: createDepositphotosRecords,
  shutterstock: createShutterstockRecords,
  dreamstime: createDreamstimeRecords,
  getty: createGettyRecords,
};

export function createRecords(agencyId: AgencyId, site: SiteFacts): AgencyRecords {
  const { accountSummary, portfolio, ...records } = creators[agencyId](site);
  const scrapedAt = new Date(site.contributor.now).toISOString();
  return { ...records, accountSummary: { ...accountSummary, scrapedAt }, portfolio: { ...portfolio, scrapedAt } };
}
