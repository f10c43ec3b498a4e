import type { AgencyId } from '../../../../shared/agencies.ts';
import { readFirst, type RawRecord } from '../../assetDb/helpers.ts';
import { adobe } from './adobe.ts';
import { depositphotos } from './depositphotos.ts';
import { dreamstime } from './dreamstime.ts';
import { getty } from './getty.ts';
import { pond5 } from './pond5.ts';
import { shutterstock } from './shutterstock.ts';
import type { AgencyRecords, Source } from './sources.ts';

const AGENCY_RECORDS: Readonly<Record<AgencyId, AgencyRecords>> = {
  adobe, depositphotos, dreamstime, getty, pond5, shutterstock,
};

/** Undefined for an id that is none of the program's agencies: stored rows can have one. */
export function findAgencyRecords(agencyId: string): AgencyRecords | undefined {
  return Object.hasOwn(AGENCY_RECORDS, agencyId) ? AGENCY_RECORDS[agencyId as AgencyId] : undefined;
}

/** Whether the agency is believed when it says, or doesn't, that an item was generated. */
export function marksGenerated(agencyId: string): boolean {
  return Boolean(findAgencyRecords(agencyId)?.generatedMarks.length);
}

export function readSource(raw: RawRecord, source: Source | undefined): unknown {
  return typeof source === 'function' ? source(raw) : readFirst(raw, source ?? []);
}
