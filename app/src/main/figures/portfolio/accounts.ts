/*
 * Builds one summary for each agency from three sources: the newest account snapshot, the newest
 * portfolio snapshot and the stored sales. `summarizeAccounts` joins them by agency id, while
 * helpers settle the counts, the name, the profile link and the lifetime sums. Throughout, null
 * stands for what isn't known and 0 for a count taken as none, so the two must not be merged.
 * Counts of generated items come from the stored items instead of a snapshot.
 */
import type { Database } from 'better-sqlite3';
import { AGENCY_NAMES, AGENCY_ORDER, type AgencyId } from '../../../shared/agencies.ts';
import type { PortfolioAgencySummary, PortfolioCount } from '../../../shared/portfolio.ts';
import { addresses } from '../../addresses.ts';
import { decodeName, parseRecord, readFirst } from '../../database/assetDb/helpers.ts';
import { getNewestSnapshots } from '../../database/newestSnapshots.ts';
import { marksGenerated } from '../../database/normalization/agencies/index.ts';
import { toNumber } from '../../database/normalization/assets/normalizer/generalHelpers.ts';
import type { PortfolioData, SalesData } from '../../database/salesData/index.ts';
import { getPortfolioKinds, isGenerated, isVideo } from './assetKinds.ts';
import { countItems } from './overlap.ts';
import type { PortfolioFiles } from './portfolioFiles.ts';
import { firstValue } from './values.ts';

interface SummaryRow {
  agency_id: AgencyId;
  contributor_id: string | null;
  contributor_name: string | null;
  public_profile_url: string | null;
  scraped_at: string;
}

/**
 * The count columns can be null; `raw_json` then gets a second look through `COUNT_KEYS`.
 */
interface PortfolioRow extends Record<PortfolioCount, number | null> {
  agency_id: AgencyId;
  raw_json: string;
  scraped_at: string;
}

/**
 * The summary has a fourth link, `downloads`, which is filled with the earnings page.
 */
type Links = Record<'profile' | 'earnings' | 'portfolio', string>;

/** Where an agency's own record holds a count that its column lacks. */
const COUNT_KEYS: Record<PortfolioCount, string[]> = {
  total: ['total', 'portfolioSize'],
  photos: ['photos', 'photoCount', 'images'],
  illustrations: ['illustrations', 'illustrationCount'],
  vectors: ['vectors', 'vectorCount'],
  videos: ['videos', 'videoCount'],
};

/** What a site counts among the photos, or not at all: the contributor can have some, and nobody says how many. */
const UNTOLD_COUNTS: Record<AgencyId, readonly PortfolioCount[]> = {
  adobe: [],
  shutterstock: ['illustrations', 'vectors'],
  getty: [],
  pond5: ['illustrations', 'vectors'],
  depositphotos: ['illustrations'],
  dreamstime: ['illustrations', 'vectors'],
};

const { adobe, shutterstock, getty, pond5, depositphotos, dreamstime } = addresses.agencies;
/**
 * The profile here is a fallback, used when the snapshot has no address that passes
 * `safeProfileUrl`.
 */
const AGENCY_LINKS: Record<AgencyId, Links> = {
  adobe: {
    profile: `${adobe.public}/contributor`,
    earnings: `${adobe.contributor}/en/insights/earnings`,
    portfolio: `${adobe.contributor}/en/portfolio`,
  },
  shutterstock: {
    profile: `${shutterstock.contributor}/portfolio`,
    earnings: `${shutterstock.contributor}/earnings`,
    portfolio: `${shutterstock.contributor}/portfolio`,
  },
  getty: {
    profile: `${getty.public}/portfolio`,
    earnings: `${getty.accountManagement}/Reports`,
    portfolio: `${getty.public}/portfolio`,
  },
  pond5: {
    profile: `${pond5.main}/artist`,
    earnings: `${pond5.main}/my-recent-sales`,
    portfolio: `${pond5.main}/my-uploads`,
  },
  depositphotos: {
    profile: `${depositphotos.main}/profile.html`,
    earnings: `${depositphotos.main}/sales.html`,
    portfolio: `${depositphotos.main}/files.html`,
  },
  dreamstime: {
    profile: `${dreamstime.main}/account`,
    earnings: `${dreamstime.main}/account/earnings-images`,
    portfolio: `${dreamstime.main}/account/online-files`,
  },
};

/** What each agency says of the account and its portfolio, with what all sales have brought. */
export function summarizeAccounts(
  db: Database, sales: SalesData, data: PortfolioData, portfolio: PortfolioFiles,
): PortfolioAgencySummary[] {
  const summaries = getNewestSnapshots<SummaryRow>(db, 'account_summary_snapshots');
  const portfolios = getNewestSnapshots<PortfolioRow>(db, 'portfolio_snapshots');
  const lifetimes = addUpSales(sales);
  // Agencies without any snapshot get an entry too, with counts of 0 from `portfolioCounts` and no
  // contributor id, so the result keeps the length and order of `AGENCY_ORDER`.
  return AGENCY_ORDER.map(id => {
    const summary = summaries.find(row => row.agency_id === id);
    const row = portfolios.find(({ agency_id: agency }) => agency === id);
    const counts = portfolioCounts(row);
    // Null where the agency's generated items aren't marked, as a 0 would claim that there are
    // none.
    const aiCounts = marksGenerated(id) ? getAiCounts(id, data, portfolio) : { aiPhotos: null, aiVideos: null };
    const links = AGENCY_LINKS[id];
    return {
      id,
      name: AGENCY_NAMES[id],
      artistName: firstValue(readName(summary), id === 'shutterstock' ? 'Contributor profile' : null),
      contributorId: summary?.contributor_id ?? null,
      lifetimeEarnings: lifetimes.get(id)?.earnings ?? null,
      lifetimeDownloads: lifetimes.get(id)?.downloads ?? null,
      counts: { ...counts, ...aiCounts },
      links: {
        ...links,
        profile: safeProfileUrl(summary?.public_profile_url) ?? links.profile,
        downloads: links.earnings,
      },
      lastSync: firstValue(counts.scrapedAt, summary?.scraped_at),
    };
  });
}

/**
 * The empty default lets an agency without a summary come out as null. Only Adobe names go through
 * `decodeName`; an empty one skips it.
 */
function readName({ agency_id: agency, contributor_name: name }: Partial<SummaryRow> = {}): string | null {
  return agency === 'adobe' && name ? decodeName(name) : name ?? null;
}

/** A count that the agency doesn't mention is 0, one that can't be read is null. Of an agency that tells only the total, no kind is known. */
function portfolioCounts(
  row: PortfolioRow | undefined,
): Record<PortfolioCount, number | null> & { scrapedAt: string | null } {
  const raw = parseRecord(row?.raw_json);
  // The column is offered first, then the record's keys in the order of `COUNT_KEYS`.
  const find = (count: PortfolioCount) => firstValue(row?.[count], ...COUNT_KEYS[count].map(key => raw[key]));
  // The total is left out on purpose: it says nothing about kinds. One told kind is enough for the
  // silent ones to count as 0.
  const areKindsTold = (['photos', 'illustrations', 'vectors', 'videos'] as const).some(kind => find(kind) !== null);
  // With photos at 120 and no word of videos, videos are 0. With only a total of 500, the missing
  // kinds stay null on their way to `toNumber`. Without a row everything is 0, the total included.
  const readCount = (count: PortfolioCount) => {
    // Comes before the lookup, so an untold kind is null even if the record has a number for it.
    if (row && UNTOLD_COUNTS[row.agency_id].includes(count)) return null;
    const told = find(count);
    return told === null && (areKindsTold || !row) ? 0 : toNumber(told);
  };
  // Both are read ahead of the result because one corrects the other: at Getty, 300 illustrations
  // and 80 vectors give 220 illustrations.
  const [illustrations, vectors] = [readCount('illustrations'), readCount('vectors')];
  // Getty Images counts its vectors among the illustrations, too: the kinds would be more than the total.
  const isCountedTwice = row?.agency_id === 'getty' && illustrations !== null;
  return {
    total: readCount('total'),
    photos: readCount('photos'),
    illustrations: isCountedTwice ? illustrations - (vectors ?? 0) : illustrations,
    vectors,
    videos: readCount('videos'),
    scrapedAt: firstValue(row?.scraped_at, readFirst(raw, ['scrapedAt']) as string | null),
  };
}

/** Counted among the stored items, as the agency doesn't count generated ones apart. What is no video is a photo here. */
function getAiCounts(
  agencyId: AgencyId, data: PortfolioData, portfolio: PortfolioFiles,
): { aiPhotos: number; aiVideos: number } {
  const { items } = data;
  // Two numberings of kinds are in play: `items.kind` points into `items.kinds`, `place` into
  // `portfolioKinds`. Each test below must use its own index.
  const { place, portfolioKinds } = getPortfolioKinds(data);
  // Kinds are tested once here, so that the loop over items needs only lookups.
  const isGeneratedKind = items.kinds.map(isGenerated);
  const isVideoKind = portfolioKinds.map(isVideo);
  // `countItems` gives a column by agency, read here at the agency's place in `AGENCY_ORDER`. Each
  // call goes through the items again, once for photos and once for videos.
  const count = (wantsVideos: boolean) => countItems(portfolio, item =>
    isGeneratedKind[items.kind[item]!]! && isVideoKind[place[item]!] === wantsVideos)[AGENCY_ORDER.indexOf(agencyId)]!;
  return { aiPhotos: count(false), aiVideos: count(true) };
}

/** By agency; one without transactions is missing. Payments of the account are earnings, but no downloads. */
function addUpSales({ sales, agencies }: SalesData): Map<string, { earnings: number; downloads: number }> {
  // A kind that the data lacks gives -1, which matches no sale: without `noSale` all amounts
  // count, without `download` no downloads do.
  const noSale = sales.kinds.indexOf('noSale');
  const download = sales.kinds.indexOf('download');
  const sums = new Map<string, { earnings: number; downloads: number }>();
  const ofAgency = agencies.map(() => ({ transactions: 0, earnings: 0, downloads: 0 }));
  for (let sale = 0; sale < sales.count; sale += 1) {
    const sum = ofAgency[sales.agency[sale]!]!;
    // Counts every row, also those of kind `noSale`, so an agency with nothing else still gets
    // sums of 0 instead of being missing.
    sum.transactions += 1;
    if (sales.kind[sale] !== noSale) sum.earnings += sales.amount[sale]!;
    // A refund lowers the earnings but takes no download back: a sale of 2 and its refund of -2
    // leave earnings of 0 and 1 download. An amount of 0 is still a download.
    if (sales.kind[sale] === download && sales.amount[sale]! >= 0) sum.downloads += 1;
  }
  // The transaction count only decides whether the agency appears and is dropped from the result.
  // A missing agency has null as its lifetime figures.
  ofAgency.forEach(({ transactions, ...sum }, agency) => {
    if (transactions > 0) sums.set(agencies[agency]!, sum);
  });
  return sums;
}

/** Null for an address that a page shouldn't lead to. */
function safeProfileUrl(address: string | null | undefined): string | null {
  // `new URL` throws on text that it can't parse, so this has to come first.
  if (!address || !URL.canParse(address)) return null;
  // Returns the parsed `href`, which can differ in form from the stored text. A null makes the
  // caller take the agency's fixed profile link.
  const { protocol, pathname, href } = new URL(address);
  return protocol === 'https:' && !pathname.includes('/undefined') ? href : null;
}
