import type { NormalizedSubmission } from '../../../app/src/main/database/assetDb/submissionsStore.ts';
import type { AdobeSale } from '../../../app/src/main/database/normalization/agencies/adobe.ts';
import type { RawAssetRecord, RawEarningsTransaction } from '../../../app/src/main/database/records.ts';
import { getSubmissionMediaType } from '../../../app/src/main/scraper/items/submissionMediaType.ts';
import { type Item, type Payment, type Sale, type Stage, getStage } from '../contributor.ts';
import type { AgencyRecords } from '../records.ts';
import { type SiteFacts, MONTHS, countKinds, getPicture, listItems, toDay, toMoneyText } from './values.ts';

/** The site's own word for an item's stage, and what is stored for it. */
const STAGES: Record<Stage, { state: string; status: string }> = {
  uploaded: { state: 'state_uploaded', status: 'not_submitted' },
  inReview: { state: 'state_submitted', status: 'in_review' },
  incomplete: { state: 'state_remind_to_complete', status: 'needs_action' },
  rejected: { state: 'state_refused', status: 'rejected' },
  online: { state: 'state_online', status: 'online' },
};

/** What the reader makes of a payment's label; any other is "other_payment" under its own name. */
const PAYMENT_TYPES: Record<string, { id: string; productType: string; title: string }> = {
  'Firefly Contributor Bonus': {
    id: '__adobe_firefly_contributor_bonus__', productType: 'ai_training', title: 'Firefly Contributor Bonus',
  },
  'Free Collection': {
    id: '__adobe_free_collection_payout__', productType: 'free_collection', title: 'Free collection payout',
  },
};

export function createAdobeRecords(site: SiteFacts): AgencyRecords {
  const { items, sales, payments, currency, balance } = site.contributor.getAccount('adobe');
  const online = listItems(site, 'adobe', 'online');
  const { total, photo, video, vector, illustration } = countKinds(online);
  return {
    accountSummary: {
      contributorId: '2001', contributorName: encodeURIComponent(site.contributor.name), ...createDashboard(site),
    },
    portfolio: { total, photos: photo, videos: video, vectors: vector, illustrations: illustration },
    assets: online.map(item => createItem(site, item)),
    submissions: items.map(item => createSubmission(site, item)),
    transactions: [...numberEqualSales(sales.map(createSale)), ...createPaymentTransactions(payments)],
    balance: { amount: balance, currencyCode: currency, label: toMoneyText(balance, 'US$') },
  };
}

/** The texts of the first page, with lifetime figures. */
export function createDashboard(site: SiteFacts) {
  const { name } = site.contributor;
  const { sales, balance } = site.contributor.getAccount('adobe');
  return {
    publicProfileUrl: `${site.getOrigin('contributor')}/contributor/2001/${encodeURIComponent(name)}`,
    portfolioText: `All (${listItems(site, 'adobe', 'online').length})`,
    lifetimeDownloads: sales.length.toLocaleString('en-US'),
    lifetimeEarnings: toMoneyText(sales.reduce((sum, { amount }) => sum + amount, 0), 'US$'),
    availableEarnings: toMoneyText(balance, 'US$'),
  };
}

export function createItem({ contributor }: SiteFacts, item: Item): RawAssetRecord {
  const { id, file, uploadedAt, views } = item;
  const stage = getStage(item, contributor.now);
  const isVideo = file.kind === 'video';
  return {
    id,
    title: file.title,
    originalName: file.name,
    keywords: file.keywords.map(name => ({ name })),
    creationDate: uploadedAt,
    media_type_id: isVideo ? 4 : 1,
    isIllustrative: file.kind === 'illustration' || file.kind === 'vector',
    width: file.width,
    height: file.height,
    ...(isVideo && { videoDurationInMs: file.durationMs }),
    thumbnailUrl: getPicture(file),
    nbViews: views,
    state_label: STAGES[stage].state,
    releases: [],
    isGenTech: file.isGenerated,
    ...(stage === 'rejected' && {
      moderationHistory: { cause: 7, causeLabel: 'Quality issues', statusLabel: 'Refused', stateOldLabel: 'In review' },
    }),
  };
}

export function createSale({ item, time, offer, amount }: Sale): RawEarningsTransaction {
  return {
    ...createAmount(item.id, new Date(time).toISOString(), amount),
    transactionType: amount < 0 ? 'refund' : offer.product,
    license: offer.license,
    originalName: item.file.name,
    assetType: item.file.kind === 'video' ? 4 : 1,
  };
}

let lastSale = 0;

/** One more sale or payment, for a test that needs no more than its figures. `more`: what else the reader stores of it. */
export function sellAtAdobe(
  id: number | string, saleDate: string, amount = 1, more: Partial<AdobeSale> = {},
): RawEarningsTransaction {
  return {
    transactionKey: `adobe-sale:${lastSale += 1}`, ...createAmount(id, saleDate, amount),
    transactionType: 'on_demand', license: 'standard', ...more,
  };
}

function createAmount(id: number | string, saleDate: string, commissionAmount: number) {
  return { id, saleDate, commissionAmount, currencyCode: 'USD' };
}

/** The cells of the table of other payments. The site has written them in several ways. */
export function createPaymentRow({ label, time, amount }: Payment) {
  const [year, month, day] = toDay(time).split('-');
  return Number(month) % 2 === 0
    ? { dateText: `${month}/${day}/${year}`, paymentType: label, amountText: toMoneyText(amount, 'US$') }
    : { dateText: `${MONTHS[Number(month) - 1]} ${Number(day)}, ${year}`, paymentType: label, amountText: toMoneyText(amount) };
}

/** Sales of an item in one second are told apart by counting them. */
function numberEqualSales(newestFirst: RawEarningsTransaction[]): RawEarningsTransaction[] {
  const counters = new Map<string, number>();
  return newestFirst.toReversed().map(sale => {
    const identity = [sale.id, Date.parse(String(sale.saleDate)), Number(sale.commissionAmount) < 0 ? 'back' : 'sale'].join('|');
    const occurrence = (counters.get(identity) ?? 0) + 1;
    counters.set(identity, occurrence);
    return { ...sale, transactionKey: `adobe-sale:${identity}:${occurrence}` };
  });
}

/** Payments that are alike are told apart by counting them. */
function createPaymentTransactions(payments: Payment[]): RawEarningsTransaction[] {
  const counters = new Map<string, number>();
  return payments.map(payment => {
    const { label, time, amount } = payment;
    const other = { id: '__adobe_other_payment__', productType: 'other_payment', title: label };
    const { id, productType, title } = PAYMENT_TYPES[label] ?? other;
    const saleDate = `${toDay(time)}T00:00:00.000Z`;
    const identity = [saleDate, productType, amount, 'USD'].join('|');
    const occurrence = (counters.get(identity) ?? 0) + 1;
    counters.set(identity, occurrence);
    const { dateText, paymentType, amountText } = createPaymentRow(payment);
    return {
      transactionKey: `adobe-other-payment:${identity}:${occurrence}`,
      ...createAmount(id, saleDate, amount),
      transactionType: productType,
      productType,
      license: productType,
      originalName: title,
      commission: { amount, currency_code: 'USD' },
      adobeOtherPayment: true,
      adobePaymentLabel: paymentType,
      adobeAmountLabel: amountText,
      adobeDateLabel: dateText,
    };
  });
}

function createSubmission(site: SiteFacts, item: Item): NormalizedSubmission {
  const { id, file, uploadedAt } = item;
  const stage = getStage(item, site.contributor.now);
  const raw = createItem(site, item);
  const kind = file.kind === 'video' || file.kind === 'photo' ? file.kind : 'illustration';
  const { cause, causeLabel, statusLabel, stateOldLabel } = (raw.moderationHistory ?? {}) as Record<string, unknown>;
  return {
    sourceId: String(id),
    status: STAGES[stage].status,
    fileName: file.name,
    apiStatus: STAGES[stage].state,
    title: file.title,
    keywords: file.keywords,
    mediaType: getSubmissionMediaType(file.name, kind),
    mediaKind: kind,
    clipLength: file.durationMs === null ? null : String(Math.round(file.durationMs / 10) / 100),
    frameSize: `${file.width}x${file.height}`,
    createdAtSource: new Date(uploadedAt).toISOString(),
    validationErrors: stage === 'rejected' ? { moderation: { cause, causeLabel, statusLabel, stateOldLabel } } : {},
    raw,
  };
}
