/*
 * Sets out, as plain data, how six agencies differ in what they take, what they pay and when they
 * pay it. Nothing is computed here: a Market joins the shares for offering and accepting files
 * with two lists of Offers for sales and a list of PaymentPlans for money without a sale. Shares
 * are fractions of 1, weights count only against the other offers of the same list, and no amount
 * carries a currency of its own, so each has to be read together with its market.
 */
import type { AgencyId } from '../../../app/src/shared/agencies.ts';
import type { FileKind } from './files.ts';

/** One way in which an agency sells, with what it pays the contributor. */
export interface Offer {
  /** As the agency's statements call it. */
  product: string;
  /**
   * Needed next to the product to tell the offers of a list apart: Adobe has on_demand twice for
   * pictures, as standard with weight 23 and as extended with weight 0.6.
   */
  license: string;
  /** How often it is chosen, next to the others. */
  weight: number;
  /** The usual ones first. */
  amounts: number[];
}

/** Money that belongs to no file, paid on one day of some months. */
export interface PaymentPlan {
  /**
   * Not unique, even together with month and day: Adobe has two equal plans on 20 March. Anything
   * keyed by these three would merge them and lose half of that day's money, 20 of 40 dollars with
   * 1000 items online.
   */
  label: string;
  /**
   * Counted from 1, so [2, 8] is February and August. Date.UTC counts months from 0 and needs one
   * less.
   */
  months: number[];
  /**
   * Day of the month. The plans below stay between 1 and 20, so the day exists in February too;
   * Date.UTC would move a 30 February into March.
   */
  day: number;
  /** For each item that is online. */
  perItem: number;
}

export interface Market {
  /**
   * Holds for the amounts, perItem and minimumPayout alike. Pond5 is the one market in EUR, so its
   * figures can't be added to the others without conversion.
   */
  currency: 'USD' | 'EUR';
  /** The share of the contributor's files that is offered there. */
  offered: Record<FileKind, number>;
  /**
   * Separate from the shares in offered, which differ by kind only and say nothing about generated
   * files.
   */
  takesGenerated: boolean;
  /**
   * A fraction of 1, from 0.78 to 0.95 in the table.
   */
  accepted: number;
  /** The share of the sales that is taken back. */
  refunded: number;
  /** How often a file sells there, next to Adobe Stock. */
  pace: number;
  /**
   * The starting points lie at least 80 million apart, which keeps the ids of two markets distinct
   * as long as fewer are counted up from each.
   */
  firstItemId: number;
  /**
   * There is no list for vectors or illustrations, so they share this one with photos. Weights
   * needn't add up to 100: Adobe's 76, 23 and 0.6 make 99.6, which gives subscriptions 76 / 99.6,
   * about 76%. An amount that is listed twice counts twice in an even pick, as 0.33 does with 2 of
   * 7 entries.
   */
  pictures: Offer[];
  /**
   * Weighed apart from the pictures. A single offer with weight 1 is the whole list, not a rare
   * case.
   */
  videos: Offer[];
  /**
   * May be empty, as for Dreamstime.
   */
  payments: PaymentPlan[];
  /**
   * In the market's currency: 25 is dollars at Adobe but euros at Pond5.
   */
  minimumPayout: number;
}

/**
 * One array that four plans share, so changing it in place would change them all.
 */
const EVERY_MONTH = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12];

/**
 * The Record type demands an entry for each AgencyId, so a new agency doesn't compile until it has
 * its figures here. Adobe's pace of 1 is the measure for the rest: at 0.016, Dreamstime has 1.6
 * sales where Adobe has 100.
 */
export const MARKETS: Record<AgencyId, Market> = {
  adobe: {
    currency: 'USD', takesGenerated: true, accepted: 0.86, refunded: 0.004, pace: 1, firstItemId: 410_000_000,
    offered: { photo: 1, video: 1, vector: 1, illustration: 1 },
    pictures: [
      { product: 'subscription', license: 'standard', weight: 76, amounts: [0.33, 0.33, 0.36, 0.38, 0.46, 0.66, 0.99] },
      { product: 'on_demand', license: 'standard', weight: 23, amounts: [0.99, 0.99, 1.22, 1.65, 2.31, 3.3] },
      { product: 'on_demand', license: 'extended', weight: 0.6, amounts: [26.4, 21.12] },
    ],
    videos: [
      { product: 'subscription', license: 'standard', weight: 70, amounts: [2.8, 2.8, 3.5, 5.6] },
      { product: 'on_demand', license: 'standard', weight: 30, amounts: [21, 24.5, 28, 62.99] },
    ],
    payments: [
      { label: 'Free Collection', months: [2, 8], day: 5, perItem: 0.02 },
      // Two that are alike, as on a real statement.
      { label: 'Content Licensing Payment', months: [3], day: 20, perItem: 0.02 },
      { label: 'Content Licensing Payment', months: [3], day: 20, perItem: 0.02 },
      { label: 'Firefly Contributor Bonus', months: [9], day: 12, perItem: 0.07 },
    ],
    minimumPayout: 25,
  },
  shutterstock: {
    currency: 'USD', takesGenerated: false, accepted: 0.9, refunded: 0.003, pace: 0.85, firstItemId: 1_900_000_000,
    offered: { photo: 0.95, video: 0.85, vector: 1, illustration: 1 },
    pictures: [
      { product: 'subscriptions', license: '', weight: 72, amounts: [0.1, 0.1, 0.1, 0.13, 0.18, 0.22, 0.3] },
      { product: 'on_demand', license: '', weight: 19, amounts: [0.3, 0.42, 0.84, 1.1, 1.88, 2.6] },
      { product: 'single_image_and_other', license: '', weight: 8, amounts: [0.25, 0.6, 1.5, 4.8, 12, 38] },
      { product: 'enhanced', license: '', weight: 0.6, amounts: [12.6, 22.4, 28] },
    ],
    videos: [
      { product: 'clip_packs', license: '', weight: 55, amounts: [3.2, 5.9, 8.1] },
      { product: 'cart_sales', license: '', weight: 42, amounts: [9.4, 14.7, 19.7, 25] },
      { product: 'enhanced_video', license: '', weight: 3, amounts: [31, 62] },
    ],
    payments: [
      { label: 'unlimited_subscription_images', months: EVERY_MONTH, day: 8, perItem: 0.0024 },
      { label: 'unlimited_subscription_videos', months: EVERY_MONTH, day: 8, perItem: 0.0009 },
      { label: 'contributor_fund', months: [6, 12], day: 3, perItem: 0.011 },
      { label: 'customer_referrals', months: [4], day: 17, perItem: 0.002 },
    ],
    minimumPayout: 35,
  },
  getty: {
    currency: 'USD', takesGenerated: false, accepted: 0.82, refunded: 0, pace: 0.45, firstItemId: 1_283_000_000,
    offered: { photo: 0.8, video: 0.75, vector: 0.7, illustration: 0.6 },
    pictures: [
      { product: 'iStock Subscription', license: '', weight: 62, amounts: [0.08, 0.13, 0.19, 0.27, 0.34, 0.48] },
      { product: 'Premium Access', license: '', weight: 30, amounts: [0.21, 0.35, 0.9, 2.2, 5.5] },
      { product: 'iStock Credits', license: '', weight: 8, amounts: [1.35, 2.7, 5.4, 18.2] },
    ],
    videos: [
      { product: 'iStock Subscription', license: '', weight: 55, amounts: [1.1, 2.4, 3.8] },
      { product: 'Premium Access', license: '', weight: 33, amounts: [4.2, 9.6, 14.4] },
      { product: 'iStock Credits', license: '', weight: 12, amounts: [12, 34] },
    ],
    payments: [
      { label: 'PHOTO', months: EVERY_MONTH, day: 1, perItem: 0.003 },
      { label: 'VIDEO', months: EVERY_MONTH, day: 1, perItem: 0.0012 },
    ],
    minimumPayout: 100,
  },
  pond5: {
    currency: 'EUR', takesGenerated: false, accepted: 0.95, refunded: 0, pace: 0.1, firstItemId: 188_000_000,
    offered: { photo: 0.06, video: 1, vector: 0, illustration: 0 },
    pictures: [{ product: 'Sale', license: '', weight: 1, amounts: [4, 6, 9.2] }],
    videos: [
      { product: 'Sale', license: '', weight: 60, amounts: [23.6, 31.6, 39.6, 59.6] },
      { product: 'Membership', license: '', weight: 40, amounts: [4.2, 6.8, 9.5] },
    ],
    payments: [{ label: 'oneoff', months: [11], day: 14, perItem: 0.12 }],
    minimumPayout: 25,
  },
  depositphotos: {
    currency: 'USD', takesGenerated: false, accepted: 0.93, refunded: 0.008, pace: 0.16, firstItemId: 561_000_000,
    offered: { photo: 0.85, video: 0.4, vector: 0.9, illustration: 0.9 },
    pictures: [
      { product: 'Subscription', license: 'XL', weight: 74, amounts: [0.3, 0.3, 0.31, 0.33, 0.35] },
      { product: 'On Demand', license: 'L', weight: 24, amounts: [0.55, 0.84, 1.26, 1.9, 2.9] },
      { product: 'Extended License', license: 'EL', weight: 0.7, amounts: [19.6, 27.3] },
    ],
    videos: [{ product: 'On Demand', license: '4K', weight: 1, amounts: [6.3, 12.6, 25.2] }],
    payments: [{ label: 'Data licensing program', months: [7], day: 9, perItem: 0.01 }],
    minimumPayout: 50,
  },
  dreamstime: {
    currency: 'USD', takesGenerated: false, accepted: 0.78, refunded: 0.02, pace: 0.016, firstItemId: 268_000_000,
    offered: { photo: 0.7, video: 0.3, vector: 0.6, illustration: 0.7 },
    pictures: [
      { product: 'Subscription', license: 'Large', weight: 66, amounts: [0.35, 0.35, 0.42] },
      { product: 'Credits', license: 'Maximum', weight: 33, amounts: [0.68, 1.1, 1.85, 2.75, 3.6] },
      { product: 'Extended license', license: 'TIFF', weight: 1, amounts: [14, 22.5] },
    ],
    videos: [{ product: 'Credits', license: 'HD', weight: 1, amounts: [7.5, 11, 16] }],
    payments: [],
    minimumPayout: 100,
  },
};
