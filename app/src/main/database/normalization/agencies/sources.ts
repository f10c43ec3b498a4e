import type { RawRecord } from '../../assetDb/helpers.ts';
import type { PaymentName } from '../../paymentPresentations.ts';
import type { MediaType } from '../../records.ts';
import type { ReleaseFlags } from '../assets/normalizer/releases.ts';

/** The keys of a record: `a.b` is the key b of the record under a. */
export type KeyOf<Stored> = Extract<keyof Stored, string> | `${Extract<keyof Stored, string>}.${string}`;

/**
 * Where a record has the value of a column: the keys that may hold it, the preferred one first, or how it is made of the
 * record.
 */
export type Source<Stored = RawRecord> = readonly KeyOf<Stored>[] | ((raw: Partial<Stored>) => unknown);

type Reading<Value, Stored = RawRecord> = (raw: Partial<Stored>) => Value;

export interface Price {
  price_amount: number | null;
  price_currency: string | null;
  price_text: string | null;
}

/**
 * What an agency's records mean. A column that an agency leaves out is one that it doesn't tell; those that are missing here are
 * read in the same way for all agencies. `Sale` has all that its reader stores of a sale, and further keys that older records
 * have: these can lack any of the others.
 */
export interface AgencyRecords<Sale = RawRecord> {
  item: {
    original_filename: Source;
    /** For file names whose ending doesn't tell it. */
    asset_type: Reading<MediaType | null>;
    title: Source;
    thumbnail_url: Source;
    /** The page for buyers, never a preview or a download. */
    public_url?: Source;
    upload_date: Source;
    /** Only of an agency that gives the time of day. */
    upload_timestamp?: Source;
    /** Of the file, not of its preview. */
    width_px?: Source;
    height_px?: Source;
    duration_seconds?: Source;
    fps?: Source;
    file_size_bytes?: Source;
    views?: Source;
    /** `online`, `offline`, or the agency's own word for another state. */
    status: Source;
    is_exclusive?: Source;
    is_editorial?: Source;
    has_people?: Source;
    releases?: Reading<ReleaseFlags>;
    is_gen_tech?: Source;
    is_gen_tech_property_release?: Source;
    content_tier?: Source;
    content_tiers?: Source;
    price?: Reading<Price>;
  };
  sale: {
    /** The agency's id of the sold item, or of the account's payment that stands in for one. */
    asset_id: Source<Sale>;
    /** Absent: the store's own key identifies the transaction. */
    source_transaction_id?: Source<Sale>;
    /** Never a title. */
    original_filename?: Source<Sale>;
    /** For file names whose ending doesn't tell it. */
    asset_type?: Reading<MediaType | null, Sale>;
    /** As the agency states it, in its own currency. */
    earnings_amount_original: Source<Sale>;
    currency_original: Source<Sale>;
    transaction_type?: Source<Sale>;
    product_type: Source<Sale>;
    license_type?: Source<Sale>;
    country_code?: Reading<string | null, Sale>;
    sales_territory?: Source<Sale>;
    rights_usage?: Source<Sale>;
  };
  /** Its sales come in statements of whole months, weeks later. */
  salesComeMonthly: boolean;
  /** Its sales are asked for month by month: a whole year of them takes too long. */
  isReadByMonth: boolean;
  /** It tells the downloads of each file, and not those of the account. */
  isCountedByFile: boolean;
  /** The keys that mark generated items and their sales; none for an agency that doesn't mark them reliably. */
  generatedMarks: readonly string[];
  /** The agency's own names for payments of the account, beside those that any agency may use. */
  payments: readonly PaymentLabel[];
}

export interface PaymentLabel {
  label: RegExp;
  payment: PaymentName;
}
