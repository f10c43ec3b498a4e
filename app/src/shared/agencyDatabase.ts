interface RefreshTimes {
  lastUpdate?: string | null;
  /** A saved state can have the time here instead. */
  lastSyncAt?: string | null;
  lastSync?: string | null;
}

const ISO_DATE = /^\d{4}-\d{2}-\d{2}/;

/** When the agency's last complete refresh finished, as its record holds it; null before the first one. */
export function getLastUpdate(record?: RefreshTimes | null): string | null {
  const time = record?.lastUpdate ?? record?.lastSyncAt ?? record?.lastSync ?? '';
  return ISO_DATE.test(time) && !Number.isNaN(Date.parse(time)) ? time : null;
}

/** When the latest of these agencies' refreshes finished, in milliseconds since 1970; null before the first one. */
export function getLatestUpdate(records: RefreshTimes[]): number | null {
  const times = records.flatMap(record => getLastUpdate(record) ?? []).map(time => Date.parse(time));
  return times.length > 0 ? Math.max(...times) : null;
}

/** Whether one refresh has read the sales. Until then the next one is the agency's first build. */
export function hasAgencyDatabase(record?: RefreshTimes | null): boolean {
  return getLastUpdate(record) !== null;
}
