import { getDatabase } from '../../database/assetDatabase.ts';
import { parseRecord, toRecord, toText } from '../../database/assetDb/helpers.ts';
import type { Channel } from './exportPage.ts';
import { getStatement } from './statementRecords.ts';

export interface StatementName {
  /** YYYY-MM. */
  month: string;
  channel: Channel;
  contractId: string;
}

const SELECT_LATEST = `
  SELECT raw_json FROM earnings WHERE agency_id = 'getty' AND json_valid(raw_json) ORDER BY sale_date DESC LIMIT 1`;

/** The statement with the latest stored sale; null before the first one. */
export function findKnownStatement(): StatementName | null {
  const sale = parseRecord(getDatabase().prepare<[], string>(SELECT_LATEST).pluck().get());
  const month = getStatement(sale);
  if (!month) return null;
  return { month, channel: sale.earningsChannel as Channel, contractId: toText(toRecord(sale.sourceRow)['Contract ID']) };
}
