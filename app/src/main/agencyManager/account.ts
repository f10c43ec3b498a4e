import type { AgencyId } from '../../shared/agencies.ts';
import { getAgency } from '../agencies/agencies.ts';
import { getAgencyState, updateAgencyState } from '../agencies/agencyState.ts';
import { t } from '../common/translations.ts';
import { getDatabase } from '../database/assetDatabase.ts';
import { type Account, countRecords, findStoredAccount, forgetImport } from '../database/assetDb/agencyRecords.ts';
import { decodeName, toText } from '../database/assetDb/helpers.ts';
import type { AccountSummary } from '../database/records.ts';

/** Its message is for a bug report; `advice` names the accounts, for the user alone. */
export class OtherAccountError extends Error {
  readonly advice: string;

  constructor(advice: string) {
    super('The signed-in account is not known to be that of the stored sales.');
    this.name = 'OtherAccountError';
    this.advice = advice;
  }
}

/**
 * To be called before a run saves anything: two accounts' sales must never stand together. True when another account is
 * signed in and nothing is stored that it could be mixed with: the agency's import then begins anew.
 */
export function requireStoredAccount(
  agencyId: AgencyId, { contributorId, contributorName, publicProfileUrl }: AccountSummary, isUnattended = false,
): boolean {
  const db = getDatabase();
  const account = { id: toText(contributorId), name: toText(contributorName), profile: toText(publicProfileUrl) };
  const stored = findStoredAccount(db, agencyId);
  const { isAccountKnown, otherAccount } = getAgencyState(agencyId);
  // Some pages don't always tell whose account they show. It then counts as the stored one when an update has found that out
  // since the last login, or when the user starts another update after being asked.
  const isOpen = isAccountKnown === false || (isAccountKnown === null && isUnattended);
  const areBothShown = stored !== null && account.id !== '';
  const hasSameProfile = account.profile !== '' && account.profile === stored?.profile;
  const isOther = account.id !== (stored?.id ?? '') && (areBothShown || (isOpen && !hasSameProfile));
  const { files, sales } = isOther ? countRecords(db, agencyId) : { files: 0, sales: 0 };
  if (files + sales === 0) {
    if (isOther) forgetImport(db, agencyId);
    updateAgencyState(agencyId, { isAccountKnown: true, otherAccount: null });
    return isOther;
  }
  const name = account.id === '' ? otherAccount?.name ?? '' : describeAccount(account);
  const isCertain = stored !== null && name !== '';
  updateAgencyState(agencyId, {
    otherAccount: { name, files, sales },
    ...(isCertain ? { isAccountKnown: false } : !isUnattended && { isAccountKnown: null }),
  });
  const names = { agency: getAgency(agencyId).name, new: name, old: stored ? describeAccount(stored) : '' };
  const key = isCertain ? 'otherAccount' : stored ? 'accountNotShown' : 'accountNotStored';
  throw new OtherAccountError(t(`scraper.${key}`, names));
}

function describeAccount({ id, name }: Account): string {
  return name === '' ? id : `${decodeName(name)} (${id})`;
}
