import type { SearchedAgencyId } from '../../app/src/shared/rankTracking.ts';
import { createRandom } from '../support/random.ts';
import type { Item, StockFile } from './contributor.ts';
import { getPublicPath } from './records/getty.ts';
import { getPicture, listItems, type SiteFacts, toAddressWords } from './records/values.ts';
import { page, type Route, type Site, type SiteAnswer, takePage } from './site.ts';

interface SearchResult {
  id: number;
  title: string;
  file: StockFile;
  isVideo: boolean;
  isOwn: boolean;
}

/** Strangers' items for each of the contributor's own. */
const RIVALS = 6;
const WEEK_MS = 7 * 24 * 60 * 60 * 1000;
export const PAGE_SIZES: Record<SearchedAgencyId, number> = { adobe: 100, shutterstock: 100, getty: 60, pond5: 20 };

/** Asks nothing of a visitor whose browser runs scripts. */
const NOTICE = `<footer>Este sitio está protegido por reCAPTCHA y se aplica la <a href="https://policies.google.com/privacy">Política
  de Privacidad</a> de Google.</footer><noscript>Please enable JavaScript to solve the captcha.</noscript>`;

/** What a buyer finds with the phrase, best first. The order changes a little every week. */
export function listResults(site: SiteFacts, agencyId: SearchedAgencyId, phrase: string, isVideo?: boolean): SearchResult[] {
  const words = phrase.toLowerCase().split(/[\s-]+/).filter(Boolean);
  const week = Math.floor(site.contributor.now / WEEK_MS);
  return listItems(site, agencyId, 'online')
    .filter(({ file }) => isVideo === undefined || (file.kind === 'video') === isVideo)
    .filter(({ file }) => {
      const text = `${file.title} ${file.keywords.join(' ')}`.toLowerCase();
      return words.every(word => text.includes(word));
    })
    .flatMap(item => Array.from({ length: RIVALS + 1 }, (_, index) => createResult(item, index)))
    .map(result => {
      const drift = createRandom(result.id + week)() * 0.03;
      const weight = createRandom(result.id * 31 + words.join().length)() + drift;
      // Strangers' items come first more often than not; how often, changes over the months.
      return { result, weight: result.isOwn ? weight ** (0.75 + 0.15 * Math.sin(week / 6)) : weight };
    })
    .sort((a, b) => a.weight - b.weight)
    .map(({ result }) => result);
}

/** Routes of the site on which the agency's buyers search. */
export function createSearchPages(site: Site, agencyId: SearchedAgencyId): Record<string, Route> {
  const answer = (phrase: string, number: string | null, isVideo?: boolean): SiteAnswer => {
    const found = takePage(listResults(site, agencyId, phrase, isVideo), Number(number), PAGE_SIZES[agencyId]);
    const words = phrase.replace(/["&<]/g, sign => `&#${sign.charCodeAt(0)};`);
    const results = showResults[agencyId](found.items, site);
    return page(`${words} stock images`, `<input type="search">${results}${NOTICE}`);
  };
  switch (agencyId) {
    case 'adobe':
      return {
        '/search': ({ query }) => {
          const isVideo = query.has('filters[content_type:video]');
          const isFiltered = isVideo || query.has('filters[content_type:photo]');
          return answer(query.get('k')!, query.get('search_page'), isFiltered ? isVideo : undefined);
        },
      };
    case 'shutterstock':
      return {
        '/search/:words': ({ params, query }) => {
          const isVideo = query.has('image_type') ? false : undefined;
          return answer(decodeURIComponent(params.words!), query.get('page'), isVideo);
        },
        '/video/search/:words': ({ params, query }) => {
          return answer(decodeURIComponent(params.words!), query.get('page'), true);
        },
      };
    case 'getty':
      return {
        '/search/2/:type': ({ params, query }) => {
          return answer(query.get('phrase')!, query.get('page'), params.type === 'film');
        },
      };
    case 'pond5':
      return {
        '/search': ({ query }) => {
          const isVideo = query.has('media') ? query.get('media') === 'footage' : undefined;
          return answer(query.get('kw')!, query.get('page'), isVideo);
        },
      };
  }
}

const showResults: Record<SearchedAgencyId, (results: SearchResult[], site: Site) => string> = {
  /** Picture and title lead to the item. The picture's address remembers where the visitor came from. */
  adobe: results => results.map(({ id, title, file, isVideo, isOwn }) => {
    const address = `/${isVideo ? 'video' : 'images'}/${toAddressWords(title)}/${id}`;
    return `
      <div class="js-search-result-cell" data-content-id="${id}">
        <meta itemprop="name" content="${title}"><meta itemprop="thumbnailUrl" content="${getPicture(file)}">
        <a href="${address}?prev=999999999"><img alt=""></a> <a href="${address}">${title}</a>
        <a href="/contributor/${isOwn ? '2001/Ada%20Example' : '92001/Adam%20Examples'}">More</a>
      </div>`;
  }).join(''),

  /** The page's data names results that it doesn't show. */
  shutterstock: results => {
    const rows = results.map(({ id, title, file, isOwn }) => {
      const contributor = { id: isOwn ? '305118842' : '9305118842' };
      return { id: String(id), description: title, thumbImageUrl: getPicture(file), contributor };
    });
    const pageProps = { [results[0]?.isVideo ? 'videos' : 'images']: [{ id: '11111' }, ...rows] };
    return `
      <script id="__NEXT_DATA__" type="application/json">${JSON.stringify({ props: { pageProps } })}</script>
      ${results.map(({ id, title, isVideo }) => {
        const words = toAddressWords(title);
        return `<a href="/${isVideo ? `video/clip-${id}-${words}` : `image-photo/${words}-${id}`}">${title}</a>`;
      }).join(' ')}`;
  },

  /**
   * Names no contributor, and writes its addresses in two ways: one has the number behind the "?". The results come some time after
   * the page has loaded, and half of them only when the visitor goes down to them.
   */
  getty: (results, site) => `
    <template>${results.map(({ id, title, file }, index) => `
      <article style="height: 90px"><a href="${index % 3 === 0 ? `/detail/photo?id=${id}` : getPublicPath({ id, file })}">
        <img src="${getPicture(file)}" alt="${title}" width="90">
      </a></article>`).join('')}</template>
    <main></main>
    <script>
      const results = [...document.querySelector('template').content.children];
      const show = count => document.querySelector('main').append(...results.splice(0, count));
      setTimeout(() => {
        show(results.length / 2);
        addEventListener('scroll', () => show(results.length), { once: true });
      }, ${2000 / site.speed});
    </script>`,

  /** Nothing but a heap of links, in the visitor's language: only the address tells whose an item is. */
  pond5: results => `<div>${results.map(({ id, title, file, isVideo, isOwn }) => `
    <div><a href="/es/${isVideo ? 'stock-footage' : 'stock-photo'}/item/${id}-${toAddressWords(title)}">
      <img src="${getPicture(file)}" alt="${title}" width="90">
    </a><a href="/es/artist/${isOwn ? 'adaexample' : 'adaexamples'}">by</a></div>`).join('')}</div>`,
};

function createResult({ id, file }: Item, index: number): SearchResult {
  return {
    // The numbers of strangers' items are far from the contributor's.
    id: index === 0 ? id : id * 10 + index,
    title: index === 0 ? file.title : `${file.title} ${index}`,
    file: { ...file, id: file.id + index },
    isVideo: file.kind === 'video',
    isOwn: index === 0,
  };
}
