import type { SearchedAgencyId } from '../../shared/rankTracking.ts';
import type { SearchResultItem } from '../figures/rankTracking/index.ts';
import type { ContributorIdentity } from '../figures/rankTracking/portfolioItems.ts';
import { toPageScript } from '../scraper/pages/pageScript.ts';
import type { PageTools } from '../scraper/pages/pageTools.ts';
import { withoutLanguage } from '../scraper/pages/site.ts';

export interface SearchPageResult {
  items: SearchResultItem[];
  /** The page's title or search field has the phrase. Such a page without items says that the search finds none. */
  showsPhrase: boolean;
  /** The page asks whether its visitor is human. */
  blocked: boolean;
  /** The HTTP status; 0 when it is not known. */
  status: number;
}

/** What an agency's results are known by. */
interface ResultSigns {
  /** What the address of a result holds, as it is written in the link. */
  link: RegExp;
  /** Where its path has the item's number. Absent: the last number is the item's. */
  number?: RegExp;
  /** The element around a result. Absent: the page's structure tells. */
  card?: string;
}

const RESULT_SIGNS: Record<SearchedAgencyId, ResultSigns> = {
  adobe: { link: /\/(images|video)\//, card: '.js-search-result-cell[data-content-id]' },
  shutterstock: {
    link: /\/image-(photo|vector)\/|\/video\/clip-/,
    number: /(?:clip-|image-(?:photo|vector)\/[^/]*-)(\d{5,})(?=[-/]|$)/i,
    card: '[data-automation="AssetGrids_GridItemContainer_div"]',
  },
  // As in "/photo/grey-heron-gm123456789-98765": an older number of the item stands last.
  getty: { link: /\/detail\/|[-/]gm\d{5,}-\d/, number: /[-/]gm(\d{5,})-\d/ },
  // Behind the item's number stand words of its title, which may be numbers too.
  pond5: { link: /\/stock-(footage|photo|illustration)\/item\//, number: /\/item\/(\d{5,})/ },
};

/** The script that lists the results for the phrase on the page in which it runs, best first. */
export function extractionScript(
  agencyId: SearchedAgencyId, identity: ContributorIdentity | null, phrase: string,
): string {
  return toPageScript(readSearchPage, agencyId, RESULT_SIGNS[agencyId], identity, phrase, cleanTitle, hasWord, withoutLanguage);
}

/** In one line, and never cut within a character. */
export function cleanTitle(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim();
  const cut = new Intl.Segmenter().segment(line).containing(500);
  return cut ? line.slice(0, cut.index) : line;
}

/** Whether the text has the word, which may be several, by itself: "Art" is not in "Party". */
export function hasWord(text: string, word: string | null | undefined): boolean {
  const wanted = (word ?? '').trim().normalize('NFC').replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
  const letter = '[\\p{L}\\p{M}\\p{N}_]';
  return wanted !== '' && new RegExp(`(?<!${letter})${wanted}(?!${letter})`, 'iu').test(text.normalize('NFC'));
}

/** Runs in the page. */
function readSearchPage(
  _page: PageTools, agencyId: SearchedAgencyId, signs: ResultSigns, identity: ContributorIdentity | null,
  phrase: string, clean: typeof cleanTitle, includesWord: typeof hasWord, cutLanguage: typeof withoutLanguage,
): SearchPageResult {
  const links = [...document.querySelectorAll<HTMLAnchorElement>('a[href]')]
    .filter(link => signs.link.test(link.getAttribute('href')!));
  const ids = new Map(links.map(link => [link, readId(link)]));
  const cards = new Map(links.map(link => [link, findCard(link)]));
  const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  const rows = agencyId === 'shutterstock' ? readEmbeddedRows() : [];
  const items = rows.length > 0 ? listRows() : listLinks();
  const wanted = toWords(phrase);
  const fields = [...document.querySelectorAll<HTMLInputElement>('input, textarea')];
  const showsPhrase = includesWord(toWords(document.title), wanted) || fields.some(({ value }) => toWords(value) === wanted);
  return { items, showsPhrase, blocked: asksForHuman(), status: navigation?.responseStatus ?? 0 };

  /** Somebody may search for pictures of captchas: a word of the search phrase is no sign of a question to the visitor. */
  function asksForHuman(): boolean {
    // The notice that a site is "protected by reCAPTCHA" asks nothing either. In other languages, its links tell it.
    const text = readOwnText().replace(/protected by \w*captcha/g, '');
    return ['captcha', 'verify you are human', 'unusual traffic', 'access denied']
      .some(sign => text.includes(sign) && !((items.length > 0 || showsPhrase) && wanted.includes(sign)));
  }

  /** What the page shows beside its results, its links, and the sentences on reCAPTCHA that stand beside links to Google's terms. */
  function readOwnText(): string {
    const results = new Set<Node>(cards.values());
    const notices = Array.from(document.querySelectorAll('a[href*="//policies.google.com/"]'), link => link.parentElement!);
    const accept = (node: Node): number => {
      const isLeftOut = node instanceof Element
        ? results.has(node) || node.matches('a')
        : !node.parentElement!.checkVisibility({ visibilityProperty: true });
      return isLeftOut ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT;
    };
    const kinds = NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT;
    const walker = document.createTreeWalker(document.documentElement, kinds, accept);
    const texts = { own: '', noticed: '' };
    while (walker.nextNode()) {
      const isNoticed = notices.some(notice => notice.contains(walker.currentNode));
      texts[isNoticed ? 'noticed' : 'own'] += walker.currentNode.nodeValue ?? '';
    }
    const others = texts.noticed.split(/[.!?]/).filter(sentence => !/recaptcha/i.test(sentence));
    return toWords([texts.own, ...others].join(' '));
  }

  function toWords(text: string): string {
    return text.toLowerCase().replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ').trim();
  }

  /** The site's own data about its results, which also name their contributors. */
  function readEmbeddedRows() {
    const found = new Map<string, { id: string; title: string; thumbnail: string; contributorIds: string[] }>();
    try {
      const data = JSON.parse(document.getElementById('__NEXT_DATA__')?.textContent ?? '{}');
      const { images, vectors, videos } = data.props?.pageProps ?? {};
      for (const list of [images, vectors, videos]) {
        for (const row of list ?? []) {
          const { id, publicInformation } = row.contributor ?? {};
          const contributorIds = [id, publicInformation?.accountsId, publicInformation?.contributorId];
          found.set(String(row.id), {
            id: String(row.id),
            title: String(row.description || row.title || ''),
            thumbnail: String(row.thumbImageUrl || row.previewImageUrl || row.largeThumbUrl || ''),
            contributorIds: contributorIds.filter(each => each !== null && each !== undefined).map(String),
          });
        }
      }
    } catch {
      // The site has changed its data. Results read before that place count; without any, the page's links are read.
    }
    return [...found.values()];
  }

  function listRows(): SearchResultItem[] {
    const addresses = new Map<string, string>();
    for (const link of links) {
      const id = readNumber(link);
      if (id && !addresses.has(id)) addresses.set(id, link.href);
    }
    const contributorId = identity?.contributorId?.toLowerCase();
    return rows.filter(({ id }) => addresses.has(id)).map(({ id, title, thumbnail, contributorIds }) => ({
      assetId: id,
      title: clean(title),
      thumbnailUrl: thumbnail || null,
      resultUrl: addresses.get(id)!,
      ownerMatch: Boolean(contributorId) && contributorIds.some(each => each.toLowerCase() === contributorId),
    }));
  }

  function listLinks(): SearchResultItem[] {
    const found = new Map<string, SearchResultItem>();
    for (const link of links) {
      const card = cards.get(link)!;
      const assetId = (agencyId === 'adobe' && card.getAttribute('data-content-id')) || ids.get(link);
      if (!assetId) continue;
      // A result's picture and its title can have a link each, with different addresses and the contributor's name beside one.
      const known = found.get(assetId);
      if (known) {
        known.ownerMatch ||= namesContributor(card);
        continue;
      }
      const picture = link.querySelector('img') ?? card.querySelector('img');
      const title = readProperty(card, 'name') || picture?.alt || link.getAttribute('aria-label') || link.textContent;
      found.set(assetId, {
        assetId,
        title: clean(title ?? ''),
        thumbnailUrl: readProperty(card, 'thumbnailUrl') || picture?.currentSrc || picture?.src || null,
        resultUrl: link.href,
        ownerMatch: namesContributor(card),
      });
    }
    return [...found.values()];
  }

  /** The element that holds all that the page tells about the result, and nothing about others. */
  function findCard(link: HTMLAnchorElement): Element {
    const known = signs.card && link.closest(signs.card);
    if (known) return known;
    let card: Element = link.parentElement ?? link;
    let next: Element | null = card;
    for (let steps = 0; steps < 8 && next && next !== document.body && !holdsOthers(next, link); steps += 1) {
      card = next;
      if (card.matches('article, figure, li, [data-testid*="asset"], [data-testid*="result"]')) break;
      if (listContributorLinks(card).length > 0) break;
      next = card.parentElement;
    }
    return holdsOthers(card, link) ? link : card;
  }

  /** Whether other results lie in the element too. A contributor who is named there need not be that of this result. */
  function holdsOthers(element: Element, link: HTMLAnchorElement): boolean {
    const own = [ids.get(link), null];
    return links.some(other => !own.includes(ids.get(other)) && element.contains(other));
  }

  function readId(link: HTMLAnchorElement): string | null {
    return link.getAttribute('data-content-id') || link.getAttribute('data-asset-id') || link.getAttribute('data-id')
      // What stands behind the "?" can name other items: it counts only when the path has no number.
      || readNumber(link) || `${link.search}${link.pathname}`.match(/\d{5,}/g)?.at(-1) || null;
  }

  function readNumber(link: HTMLAnchorElement): string | undefined {
    return signs.number?.exec(readPath(link.href))?.[1];
  }

  function readProperty(card: Element, name: string): string | null {
    return card.querySelector(`meta[itemprop="${name}"]`)?.getAttribute('content') ?? null;
  }

  function listContributorLinks(card: Element): string[] {
    return Array.from(card.querySelectorAll<HTMLAnchorElement>('a[href]'), ({ href }) => href)
      .filter(address => /\/(contributor|g|artist)\/|[?&]rid=/i.test(address));
  }

  function namesContributor(card: Element): boolean {
    if (!identity) return false;
    const { contributorId, publicProfileUrl } = identity;
    const name = (identity.contributorName ?? '').trim().normalize('NFC');
    const profile = publicProfileUrl && readOwnPath(publicProfileUrl);
    const isNamed = listContributorLinks(card).some(address => {
      const plain = decode(address).normalize('NFC');
      return includesWord(plain, contributorId)
        || readOwnPath(address) === profile
        || plain.split('/').some(part => includesWord(part.slice(0, name.length + 1), name));
    });
    const shown = ((card as HTMLElement).innerText ?? '').replace(/\s+/g, ' ').trim().slice(0, 1000);
    return isNamed || includesWord(shown, name);
  }

  function readOwnPath(address: string): string {
    return cutLanguage(readPath(address)).toLowerCase();
  }

  function readPath(address: string): string {
    return URL.canParse(address) ? new URL(address).pathname : '';
  }

  function decode(address: string): string {
    try {
      return decodeURIComponent(address);
    } catch {
      return address;
    }
  }
}
