/*
 * Counts the portfolio's files by label and shapes the counts into cards with a few rows each. For
 * a card, a set of files is chosen, each file gets a label or null, the labels are counted, and
 * the rows are sorted, shortened and given their percentages. Photos and videos are picked once
 * and shared by the cards that ask about them. A file without a label still belongs to the card's
 * total.
 */
import type { DistributionCard, DistributionRow } from '../../../shared/portfolio.ts';
import { listRows } from '../../database/salesData/index.ts';
import { isVideo } from './assetKinds.ts';
import {
  aspectRatio, dimensions, frameRateBand, keywordBand, portfolioDurationBand, portfolioFileSizeBand, resolutionBand,
} from './bands.ts';
import type { MergedFiles } from './mergedFiles.ts';

/** How many files have each label; without a label a file isn't counted. */
type Counts = Map<string, number>;

/**
 * Includes the row "Other", so four labels remain beside it when rows are cut.
 */
const MOST_ROWS = 5;

/**
 * These lists fix the order of the rows. Labels are compared as texts, so those of bands have to
 * be spelled exactly as in `bands.ts`; one that isn't found moves behind the listed ones and is
 * sorted by its count.
 */
const KINDS = ['Photo', 'Video', 'Illustration', 'Vector', 'AI photo', 'AI video'];
const PHOTO_RATIOS = ['3:2', '4:3', '16:9', '4:5', '5:4', '1:1'];
const VIDEO_RATIOS = ['16:9', '17:9', '9:16', '1:1'];
const SIZES = ['< 5 MB', '5–20 MB', '20–100 MB', '100–500 MB', '500+ MB'];
const RESOLUTIONS = ['HD · 1920 × 1080', '4K UHD · 3840 × 2160', 'True 4K · 4096 wide', '8K+', 'Below HD / other'];
const FRAME_RATES = ['23.98 / 24 fps', '25 fps', '29.97 / 30 fps', '50 / 60+ fps'];
const DURATIONS = ['≤ 10 seconds', '11–30 seconds', '31–60 seconds', 'Over 60 seconds'];
const RELEASES = ['Commercial', 'Editorial', 'Model release', 'Property release'];
const EXCLUSIVITIES = ['Exclusive', 'Non-exclusive'];
const KEYWORD_COUNTS = ['< 10', '10–20', '20–30', '30–40', '40–50'];

/** What the files consist of, one card for each question. */
export function buildDistributionCards(files: MergedFiles): DistributionCard[] {
  const { portfolioKind, width, height, seconds, fps, bytes, exclusive, keywords } = files;
  const all = listRows(files.count);
  const photos = all.filter(file => portfolioKind[file] === 'Photo' || portfolioKind[file] === 'AI photo');
  const videos = all.filter(file => isVideo(portfolioKind[file]!));
  const getRatio = (file: number) => aspectRatio(width[file]!, height[file]!);
  const getResolution = (file: number) => resolutionBand(width[file]!, height[file]!);

  function createCard(
    id: DistributionCard['id'], title: string, about: Int32Array, getLabel: (file: number) => string | null,
    order: readonly string[],
  ): DistributionCard {
    return describe(id, title, about, countRows(countLabels(about, getLabel), order));
  }

  return [
    createCard('content', 'Content type', all, file => portfolioKind[file]!, KINDS),
    describe('photoDimensions', 'Photo dimensions', photos, topDimensions(
      countLabels(photos, file => dimensions(width[file]!, height[file]!)))),
    createCard('photoRatio', 'Photo aspect ratio', photos, getRatio, PHOTO_RATIOS),
    createCard('fileSize', 'File size', all, file => portfolioFileSizeBand(bytes[file]!), SIZES),
    createCard('videoResolution', 'Video resolution', videos, getResolution, RESOLUTIONS),
    createCard('videoRatio', 'Video aspect ratio', videos, getRatio, VIDEO_RATIOS),
    createCard('fps', 'Video FPS', videos, file => frameRateBand(fps[file]!), FRAME_RATES),
    createCard('duration', 'Video duration', videos, file => portfolioDurationBand(seconds[file]!), DURATIONS),
    {
      ...describe('releases', 'Usage and releases', photos, countRows(countReleases(files, photos), RELEASES)),
      unknown: null,
      overlapping: true,
    },
    createCard('exclusive', 'Exclusivity', all, file => {
      // NaN has to be asked for first: it isn't 1 either and would pass for 'Non-exclusive'.
      return Number.isNaN(exclusive[file]) ? null : exclusive[file] === 1 ? 'Exclusive' : 'Non-exclusive';
    }, EXCLUSIVITIES),
    createCard('keywords', 'Keyword coverage', all, file => keywordBand(keywords[file]!), KEYWORD_COUNTS),
  ];
}

function describe(
  id: DistributionCard['id'], title: string, about: Int32Array, rows: Omit<DistributionRow, 'percent'>[],
): DistributionCard {
  // Overlapping labels can make this larger than the total: 10 photos with 10 usages and 6 model
  // releases give 16, and `unknown` would be -6. The card of releases therefore replaces it with
  // null.
  const known = rows.reduce((sum, { count }) => sum + count, 0);
  // Percentages refer to what is known: 2 of 8 are 25, even if the card is about 10 files. With
  // nothing known there are no rows, so nothing is divided by 0.
  return {
    id,
    title,
    total: about.length,
    known,
    unknown: about.length - known,
    rows: rows.map(row => ({ ...row, percent: (row.count / known) * 100 })),
  };
}

function countLabels(files: Int32Array, getLabel: (file: number) => string | null): Counts {
  const counts: Counts = new Map();
  for (const file of files) {
    const label = getLabel(file);
    if (label !== null) counts.set(label, (counts.get(label) ?? 0) + 1);
  }
  return counts;
}

/** A photo can have several of these labels. */
function countReleases({ editorial, modelRelease, propertyRelease }: MergedFiles, photos: Int32Array): Counts {
  const usage = countLabels(photos, file => {
    // A photo whose usage isn't known gets neither label here, but can still be counted for its
    // releases.
    return Number.isNaN(editorial[file]) ? null : editorial[file] === 1 ? 'Editorial' : 'Commercial';
  });
  const models = countLabels(photos, file => (modelRelease[file] === 1 ? 'Model release' : null));
  const properties = countLabels(photos, file => (propertyRelease[file] === 1 ? 'Property release' : null));
  // No label occurs in two of these maps, so none overwrites the count of another.
  return new Map([...usage, ...models, ...properties]);
}

/** Labels with a place of their own come first, the others by their count. */
export function countRows(counts: Counts, order: readonly string[]): Omit<DistributionRow, 'percent'>[] {
  // Labels without a place share the one behind the last, so their counts decide among them, and
  // the alphabet where counts are equal.
  const placeOf = (label: string) => (order.includes(label) ? order.indexOf(label) : order.length);
  const rows = Array.from(counts, ([label, count]) => ({ label, count })).sort((one, other) => (
    placeOf(one.label) - placeOf(other.label) || other.count - one.count || one.label.localeCompare(other.label)));
  // Five rows stay as they are, six become four and "Other". A place in `order` doesn't keep a
  // label from that: with all six kinds present, 'AI photo' and 'AI video' are summed up.
  return rows.length > MOST_ROWS ? shorten(rows) : rows;
}

/** Behind the four most frequent dimensions the rest is "Other", even a single one. */
function topDimensions(counts: Counts): Omit<DistributionRow, 'percent'>[] {
  // Equal counts keep the order in which the dimensions were first met, as the map preserves it
  // and the sort is stable.
  const rows = Array.from(counts, ([label, count]) => ({ label, count })).sort((one, other) => other.count - one.count);
  return rows.length >= MOST_ROWS ? shorten(rows) : rows;
}

function shorten(rows: Omit<DistributionRow, 'percent'>[]): Omit<DistributionRow, 'percent'>[] {
  // An "Other" from `aspectRatio` that is among the rest is summed up with it. The sum of all rows
  // stays the same, and so does `known` in `describe`.
  const rest = rows.slice(MOST_ROWS - 1).reduce((sum, { count }) => sum + count, 0);
  return [...rows.slice(0, MOST_ROWS - 1), { label: 'Other', count: rest }];
}
