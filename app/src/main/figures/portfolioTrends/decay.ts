import type { DecayGroup, DecayPoint, MediaGroup, UploadEarningsDecay } from '../../../shared/portfolioTrends.ts';
import { median } from '../../common/numbers.ts';
import type { EarningsGroup, TrendsData } from './data.ts';
import { toHalf } from './halfYears.ts';
import { rounded } from './scoring.ts';
import type { UploadBatch } from './uploads.ts';

/** What a medium needs to be shown: files, months of age of a mature batch, mature batches and sales. */
const THRESHOLDS = { assets: 50, months: 12, cohorts: 3, sales: 20 };
const LEAST_FILES_OF_BATCH = 5;
const OLDEST_AGE = 60;
/** Before this age no batch counts as decayed. */
const EARLIEST_DECAY = 8;

const LABELS: Record<MediaGroup, DecayGroup['label']> = {
  image: 'nonAiImages', video: 'nonAiVideos', aiImage: 'aiImages', aiVideo: 'aiVideos',
};

/** What the files of one upload batch earned, in percent of when it was established, by months since the upload. */
type Curve = (number | undefined)[];

/** How the earnings of uploads fall with their age, for each medium and for the portfolio. */
export function decay(data: TrendsData): UploadEarningsDecay {
  const groups = (Object.keys(LABELS) as MediaGroup[]).map(id =>
    ({ id, label: LABELS[id], ...decayAnalysis(data, id) }));
  return {
    halfLifeMonths: averageByFiles(groups, group => group.halfLifeMonths),
    quarterLifeMonths: averageByFiles(groups, group => group.quarterLifeMonths),
    groups,
    thresholds: THRESHOLDS,
  };
}

export function decayAnalysis({ halves, uploads }: TrendsData, media: MediaGroup): Omit<DecayGroup, 'id' | 'label'> {
  const groups = [...halves.values()].flatMap(halfYear => halfYear.groups);
  const lastMonth = groups.reduce((last, { month }) => Math.max(last, month), 0);
  const sold = groups.filter(group => group.media === media && group.uploadMonth !== null);
  const mature = uploads.batches.filter(batch => batch.media === media && batch.files >= LEAST_FILES_OF_BATCH
    && lastMonth - batch.firstMonth >= THRESHOLDS.months);
  const counts = {
    assetCount: uploads.files[media],
    cohortCount: mature.length,
    saleCount: sold.reduce((sum, { sales }) => sum + sales, 0),
  };
  const reasons: DecayGroup['reasons'] = [];
  if (counts.assetCount < THRESHOLDS.assets) reasons.push('assets');
  if (counts.cohortCount < THRESHOLDS.cohorts) reasons.push('cohorts');
  if (counts.saleCount < THRESHOLDS.sales) reasons.push('sales');
  if (reasons.length > 0) {
    return { eligible: false, reasons, ...counts, halfLifeMonths: null, quarterLifeMonths: null, points: [] };
  }

  const soldOf = Map.groupBy(sold, ({ uploadMonth }) => toHalf(uploadMonth!));
  const curves = mature
    .map(batch => drawCurve(batch, soldOf.get(batch.half) ?? [], lastMonth))
    .filter(curve => curve !== null);
  const halfLifeMonths = findDecayAge(curves, 50);
  const quarterLife = findDecayAge(curves, 25);
  return {
    eligible: true,
    reasons,
    ...counts,
    halfLifeMonths,
    // The medians may come from different batches.
    quarterLifeMonths: quarterLife === null ? null : Math.max(quarterLife, halfLifeMonths ?? 0),
    points: findPoints(curves),
  };
}

/** Three months are averaged, so that one good sale is no peak. A batch is established from its fourth to sixth month. */
function drawCurve({ files, firstMonth }: UploadBatch, sold: EarningsGroup[], lastMonth: number): Curve | null {
  const rates = new Array<number>(Math.min(lastMonth - firstMonth, OLDEST_AGE) + 1).fill(0);
  for (const { month, uploadMonth, earnings } of sold) {
    const age = Math.max(month - uploadMonth!, 0);
    if (age < rates.length) rates[age]! += earnings / files;
  }
  const averages = rates.map((rate, age) => (age < 2 ? undefined : (rate + rates[age - 1]! + rates[age - 2]!) / 3));
  const established = averages[5]!;
  if (established === 0) return null;
  return averages.map(average => (average === undefined ? undefined : (average / established) * 100));
}

/** The usual age from which on a batch earns at most so much per cent for three months. */
function findDecayAge(curves: Curve[], percent: number): number | null {
  const isLow = (value: number | undefined) => value !== undefined && value <= percent;
  const ages = curves
    .map(curve => curve.findIndex((_, age) =>
      age >= EARLIEST_DECAY && [age, age + 1, age + 2].every(month => isLow(curve[month]))))
    .filter(age => age !== -1);
  return rounded(findMedian(ages), 0);
}

function findPoints(curves: Curve[]): DecayPoint[] {
  return Array.from({ length: OLDEST_AGE + 1 }, (_, month) => {
    const values = curves.map(curve => curve[month]).filter(value => value !== undefined);
    return { month, value: rounded(findMedian(values)) };
  }).filter((point): point is DecayPoint => point.value !== null);
}

function findMedian(values: number[]): number | null {
  return values.length === 0 ? null : median(Float64Array.from(values));
}

function averageByFiles(groups: DecayGroup[], getMonths: (group: DecayGroup) => number | null): number | null {
  const measured = groups.filter(group => getMonths(group) !== null);
  const files = measured.reduce((sum, { assetCount }) => sum + assetCount, 0);
  if (files === 0) return null;
  return rounded(measured.reduce((sum, group) => sum + getMonths(group)! * group.assetCount, 0) / files, 0);
}
