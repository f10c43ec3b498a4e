import { normalizeOriginalFilename, stripDepositphotosPrefix } from '../../assets/originalFilename.ts';
import { nullIfEmpty, readFirst, type KeysByAgency, type RawRecord } from './generalHelpers.ts';

const ASSET_ID_KEYS: KeysByAgency = {
  adobe: ['id'],
  depositphotos: ['sourceAssetId'],
  dreamstime: ['sourceAssetId'],
  getty: ['sourceAssetId', 'sourceRow.Asset Number'],
  pond5: ['sourceAssetId', 'item_id'],
  shutterstock: ['sourceAssetId', 'sourceRow.sourceAssetId'],
};
const TRANSACTION_ID_KEYS: KeysByAgency = {
  getty: ['transactionId', 'receipt_id'],
  pond5: ['transactionId', 'receipt_id'],
  shutterstock: ['transactionId', 'receipt_id'],
};
/** The sales of the other agencies name no file, and a title is never taken for one. */
const FILENAME_KEYS: KeysByAgency = {
  adobe: ['originalName', 'original_name'],
  depositphotos: ['file_name'],
  pond5: ['file_name', 'originalName', 'original_name'],
};

/** The agency's id of the sold item, or of the account-level payout that stands in for one. */
export function getAssetId(agencyId: string, raw: RawRecord): string | null {
  const id = readFirst(raw, ASSET_ID_KEYS[agencyId]);
  return id === null || id === '' ? null : String(id);
}

export function getSourceTransactionId(row: { agency_id: string; transaction_key?: string }, raw: RawRecord): unknown {
  return nullIfEmpty(readFirst(raw, TRANSACTION_ID_KEYS[row.agency_id]) ?? row.transaction_key);
}

/** The matched item's name comes first: it is the one that joins the same file at other agencies. */
export function getOriginalFilename(
  agencyId: string,
  raw: RawRecord,
  asset: { original_filename?: unknown } | null | undefined,
): string | null {
  const name = readFirst(raw, FILENAME_KEYS[agencyId]);
  return (
    cleanFilename(asset?.original_filename) ||
    cleanFilename(agencyId === 'depositphotos' ? stripDepositphotosPrefix(name) : name)
  );
}

function cleanFilename(value: unknown): string | null {
  return normalizeOriginalFilename(nullIfEmpty(value)) ?? null;
}
