import { getLastUpdate, hasAgencyDatabase } from '../../../shared/agencyDatabase.ts';

/** The rule by which the main process tells a first build, for the pages. */
export const agencyDatabase = Object.freeze({ lastUpdateOf: getLastUpdate, hasDatabase: hasAgencyDatabase });
