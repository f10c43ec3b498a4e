/*
 * Joins what the agencies have recorded about one file into a single list of labels and values.
 * Each field is read from all records and merged by value, keywords are merged apart from that,
 * and lines without a value are dropped. Without any record a note takes the list's place.
 */
import type { SoldFileDetails, SoldFileMetadata } from '../../../../../../shared/soldFiles.ts';
import { createElement, findElement } from '../../../../elements.ts';
import { t } from '../../../../shell/translations.ts';
import { getAgencyName } from '../../../../texts/agencyNames.ts';
import { formatNumber } from '../../../../texts/formats.ts';
import { shortDate } from '../formatting.ts';

const MEGABYTE = 1024 * 1024;

/** What is read of each agency's record; null for what it doesn't say. */
const FIELDS: Record<string, (record: SoldFileMetadata) => string | null> = {
  title: ({ title }) => title,
  uploadDate: ({ uploadDate }) => (uploadDate ? shortDate(uploadDate) : null),
  // Other types are shown as they are stored.
  type: ({ assetType }) => (assetType === 'image' || assetType === 'video' ? t(`salesStatsPage.${assetType}`) : assetType),
  // Needs both sides; a null or zero drops the record's value.
  dimensions: ({ width, height }) => (width && height ? `${width} × ${height}` : null),
  // One known number is enough: 1234.5 without a frame rate gives 1,234.5 / —.
  duration: ({ duration, fps }) => (
    duration === null && fps === null ? null : [duration, fps].map(value => formatNumber(value, [0, 3])).join(' / ')),
  fileSize: ({ fileSize }) => (fileSize ? `${formatNumber(fileSize / MEGABYTE, [0, 1])} MB` : null),
};

/** The records of all agencies in one list. */
export function metadataDetail({ metadata, originalFilename }: SoldFileDetails): void {
  const panel = findElement('asset-metadata');
  if (metadata.length === 0) {
    panel.replaceChildren(createElement('p', { className: 'empty-state' }, t('salesDetail.noMetadata')));
    return;
  }
  const keywords = mergeKeywords(metadata.flatMap(record => record.keywords));
  // Each line is a label followed by its values, so one with the label alone has nothing to show
  // and is filtered out.
  const lines = [
    [t('sales.asset'), originalFilename],
    ...Object.entries(FIELDS).map(([name, read]) => [t(`salesDetail.${name}`), ...mergeField(metadata, read)]),
    [t('salesDetail.keywords'), ...(keywords.length > 0 ? [keywords.join(', ')] : [])],
  ].filter(([, ...values]) => values.length > 0);
  panel.replaceChildren(createElement('dl', { className: 'asset-metadata' }, ...lines.flatMap(([label, ...values]) => [
    createElement('dt', {}, label!), ...values.map(value => createElement('dd', {}, value)),
  ])));
}

/** One value where the agencies agree, else each with those that have it. */
function mergeField(
  metadata: readonly SoldFileMetadata[], read: (record: SoldFileMetadata) => string | null,
): string[] {
  // From each value to the agencies that gave it. The set names an agency once, even if several of
  // its records agree.
  const holders = new Map<string, Set<string>>();
  for (const record of metadata) {
    const value = read(record)?.trim();
    if (value) holders.set(value, (holders.get(value) ?? new Set()).add(getAgencyName(record.agencyId)));
  }
  // Agencies that are silent don't count as disagreeing. With no value at all the result below is
  // empty, which drops the line.
  if (holders.size === 1) return [...holders.keys()];
  return Array.from(holders, ([value, names]) => `${value} (${[...names].join(', ')})`);
}

/** Without regard to case: a word stays where it first stood and is written as it last was. */
export function mergeKeywords(keywords: readonly string[]): string[] {
  // Beach, sunset, beach, Sunset, sea becomes beach, Sunset, sea, because a map keeps a key's
  // place when its value is replaced.
  return [...new Map(keywords.map(keyword => [keyword.toLowerCase(), keyword])).values()];
}
