/*
 * Fills the panel of one collection from a single detail object: head, facts, chart, breakdown,
 * file table and investment. Each part replaces the content of its own element, so drawing another
 * collection leaves nothing of the one before. Most figures arrive already calculated and are only
 * formatted here. The number of sold files is the exception: it is counted from the file list and
 * used by both the facts and the breakdown.
 */
import type { CollectionDetail, CollectionMember } from '../../../../shared/collections.ts';
import { createFact, createTextFact } from '../../controls/facts.ts';
import { type Column, drawTable } from '../../controls/table.ts';
import { createElement, createSwatch, findElement } from '../../elements.ts';
import { formatDate } from '../../texts/formats.ts';
import { renderChart } from './chart.ts';
import {
  count, createAgencyMarks, createPreview, money, number, percent, signOf, tr, typeLabel,
} from './texts.ts';

/** Everything about one collection. */
export function drawDetail(collection: CollectionDetail): void {
  drawHead(collection);
  drawFacts(collection);
  renderChart(collection);
  drawBreakdown(collection);
  drawTable(findElement('collection-files'), { columns: createColumns(), rows: collection.assets });
  drawInvestment(collection);
}

function drawHead(collection: CollectionDetail): void {
  const { name, projectType, description, createdAt, shootDate, coverThumbnailUrl } = collection;
  findElement('collection-cover').replaceChildren(createPreview(coverThumbnailUrl, name));
  findElement('collection-type').textContent = typeLabel(projectType);
  // Set as text, so a name such as <i>Coast</i> appears with its brackets and is not read as
  // markup. The title attribute holds the same words.
  findElement('collection-title').textContent = findElement('collection-title').title = name;
  const about = findElement('collection-about');
  // An empty description is replaced by a phrase, while a missing shoot date drops its part
  // altogether, so the separator never stands beside nothing.
  about.textContent = about.title = [
    description || tr('noDescription'),
    `${tr('created')} ${formatDate(createdAt)}`,
    ...(shootDate ? [`${tr('produced')} ${formatDate(shootDate)}`] : []),
  ].join(' · ');
}

function drawFacts(collection: CollectionDetail): void {
  const {
    assetCount, agencyListingCount, earnings, downloads, costs, profit, roi, breakEvenProgress, earningsPerAsset,
  } = collection;
  // Missing costs are told in two ways: the profit goes by an investment of exactly 0, the ROI by
  // null. Only a real ROI is given a sign and the progress to break-even; a null one gets the hint
  // to add costs.
  findElement('collection-facts').replaceChildren(
    createTextFact(tr('uniqueAssets'), number(assetCount), count('agencyListings', agencyListingCount)),
    createFact({
      label: tr('lifetimeEarnings'), help: tr('lifetimeEarningsHelp'), value: [money(earnings)],
      note: [count('downloads', downloads)],
    }),
    createTextFact(tr('totalInvestment'), money(costs.totalInvestment), count('recordedHours', costs.hours)),
    createTextFact(tr('profit'), money(profit),
      tr(costs.totalInvestment === 0 ? 'noCostsEntered' : 'earningsMinusInvestment'), signOf(profit)),
    roi === null
      ? createTextFact('ROI', percent(roi), tr('addCostsToCalculate'))
      : createTextFact('ROI', percent(roi), tr('breakEvenProgress', { value: percent(breakEvenProgress) }), signOf(roi)),
    createTextFact(tr('earningsPerAsset'), money(earningsPerAsset), count('assetsSold', countSold(collection))));
}

function drawBreakdown(collection: CollectionDetail): void {
  const { media, assetCount, firstSale, lastSale, profitPerHour, agencyEarnings, targetMarket } = collection;
  const sold = countSold(collection);
  // One sold file of 4 gives 25 percent. Without files the division would be 0 / 0, so the share
  // is set to 0 beforehand.
  findElement('collection-breakdown').replaceChildren(
    createTextFact(tr('media'), `${count('images', media.image)} · ${count('videos', media.video)}`),
    createTextFact(tr('sellThrough'), percent(assetCount > 0 ? (sold / assetCount) * 100 : 0),
      tr(sold === 1 ? 'soldUniqueAsset' : 'soldUniqueAssets', { sold: number(sold), total: number(assetCount) })),
    createTextFact(tr('firstAttributableSale'), formatDate(firstSale)),
    createTextFact(tr('latestAttributableSale'), formatDate(lastSale)),
    createTextFact(tr('timeToBreakEven'), ...describeBreakEven(collection)),
    createTextFact(tr('profitPerHour'), money(profitPerHour)),
    ...agencyEarnings.map(({ id, name, earnings }) => {
      const fact = createTextFact(name, money(earnings));
      fact.dataset.agency = id;
      // The swatch goes in front of the agency's name, inside the first child of the fact. This
      // relies on createTextFact giving its element at least one child.
      fact.firstElementChild!.prepend(createSwatch());
      return fact;
    }),
    ...(targetMarket ? [createTextFact(tr('targetMarket'), targetMarket)] : []));
}

/**
 * The order matters: without an investment there is nothing to recover, so that is asked first,
 * and only then whether the date is still open. The last case takes for granted that breakEvenDays
 * is set whenever breakEvenAt is. From 5 January to 1 May 2026 it says 116 days.
 */
function describeBreakEven(collection: CollectionDetail): [value: string, note: string] {
  const { costs, breakEvenAt, breakEvenDays, breakEvenReference, breakEvenProgress } = collection;
  if (costs.totalInvestment === 0) return [tr('noInvestmentEntered'), tr('addCostsToCalculateFull')];
  if (breakEvenAt === null) return [tr('notYet'), tr('investmentRecovered', { value: percent(breakEvenProgress) })];
  return [
    count('days', breakEvenDays!),
    tr('breakEvenReached', { reached: formatDate(breakEvenAt), from: formatDate(breakEvenReference) }),
  ];
}

function drawInvestment({ costs }: CollectionDetail): void {
  // Each word serves twice: 'shooting' is the key of the label and, with Hours added, the field
  // shootingHours. The const assertion lets the compiler check these composed names against the
  // costs.
  findElement('collection-investment').replaceChildren(
    ...(['shooting', 'editing', 'metadata'] as const)
      .map(work => createTextFact(tr(work), `${number(costs[`${work}Hours`])} h`)),
    ...(['hourlyRate', 'timeCost', 'fieldCosts', 'modelCosts', 'otherCosts', 'totalInvestment'] as const)
      .map(cost => createTextFact(tr(cost), money(costs[cost]))));
}

function createColumns(): Column<CollectionMember>[] {
  return [
    { name: 'asset', heading: tr('asset'), createContent: createFileCell },
    { name: 'agencies', heading: tr('agencies'), createContent: createAgencyMarks },
    { name: 'uploaded', heading: tr('uploaded'), createContent: ({ uploadDate }) => formatDate(uploadDate) },
    {
      name: 'downloads',
      heading: tr('downloads'),
      isNumber: true,
      createContent: ({ downloads }) => number(downloads),
    },
    {
      name: 'earnings',
      heading: tr('earnings'),
      isNumber: true,
      look: 'is-sum',
      createContent: ({ earnings }) => money(earnings),
    },
  ];
}

function createFileCell({ title, thumbnailUrl, mediaType, isAi }: CollectionMember): HTMLElement {
  // The media type is part of the text key, so a new type needs its own text: 'image' reads
  // imageType. A generated image then shows as "Image · AI".
  const kind = `${tr(`${mediaType}Type`)}${isAi ? ` · ${tr('generated')}` : ''}`;
  return createElement('span', { className: 'file-cell' },
    createPreview(thumbnailUrl, title), createElement('span', { title }, title, createElement('small', {}, kind)));
}

/**
 * Counts files, not sales: one with 3 downloads adds 1. Earnings play no part, so a file that has
 * earnings but no downloads is not counted.
 */
function countSold({ assets }: CollectionDetail): number {
  return assets.filter(({ downloads }) => downloads > 0).length;
}
