/*
 * Defines named habits in which agency sites play tricks with their lists of files. A habit works
 * at one or more of three places: books changes the account itself, pages changes the text that is
 * sent, and trouble answers a request with a failure. The tables by agency at the top hold paths,
 * patterns and tests, and the habits that run over such a table cover just the agencies it has.
 * Files are mostly picked by the remainder of their number, so that hides can tell from the number
 * in an entry alone which files a habit has touched. What is picked in one place must therefore be
 * picked by the same rule in the other.
 */
import type { AgencyId } from '../../../app/src/shared/agencies.ts';
import { DAY_MS } from '../../../app/src/shared/calendar.ts';
import { getStage, type StockFile } from '../contributor.ts';
import type { SiteRequest } from '../site.ts';
import { among, between, EVERY_AGENCY, type Habit, type HabitDay, isReviewedSince, rewrite, type Ways } from './habit.ts';

/** Where a site tells how many files its lists have: the pages, and the numbers on them. */
const COUNTS: Partial<Record<AgencyId, { paths: string[]; number: RegExp }>> = {
  adobe: {
    paths: ['/', '/portfolio', '/portfolio/photos', '/en/uploads', '/en/uploads/review'],
    number: /(?<="(?:contentTotal|total)":)\d+/g,
  },
  depositphotos: { paths: ['/files.html', '/files/page:number.html', '/files/:list.html'], number: /(?<=\()\d+(?=( files)?\)<)/g },
  dreamstime: { paths: ['/account/online-files'], number: /(?<=Showing [\d -]+ of )\d+/g },
  getty: { paths: ['/portfolio/:name'], number: /(?<="totalNumberOfResults":")\d+/g },
  pond5: { paths: ['/artist/:name'], number: /(?<="(?:Photos|Videos)","value":"?|-count-(?:Photos|Videos)">)\d+/g },
  shutterstock: { paths: ['/portfolio/published/:kind', '/api/next/media/list'], number: /(?<="totalCount":)\d+/g },
};

/** The pages that list files, online or in review, and what these ask for it. */
const FILE_LISTS: Record<AgencyId, RegExp> = {
  adobe: /^(\/en)?\/(portfolio|uploads)\b/,
  depositphotos: /^\/files\b/,
  dreamstime: /^\/(upload|account\/(online|disabled)-files)\b/,
  getty: /^\/(portfolio|search|api\/submission)\b/,
  pond5: /^(\/\w+)?\/(index\.php|artist\b)/,
  shutterstock: /^\/(portfolio|api\/next\/media)\b/,
};

/** Whether a request is for the files in review. */
const ARE_IN_REVIEW: Partial<Record<AgencyId, (request: SiteRequest) => boolean>> = {
  adobe: ({ path }) => path === '/uploads/review',
  depositphotos: ({ path }) => path === '/files/pending.html',
  dreamstime: ({ path }) => path === '/upload/under-review',
  // Here the path is not enough, as the status asked for stands in the query. A request without it
  // counts as one for other files.
  shutterstock: ({ path, query }) => path.startsWith('/api/next/') && query.get('status') === 'pending',
};

/** The file whose details a request is for. */
const DETAILS: Partial<Record<AgencyId, (request: SiteRequest) => string | null | undefined>> = {
  // Gives undefined where the path is another, as exec then returns null and the index is skipped.
  depositphotos: ({ path }) => /^\/files\/getitem\/(\d+)/.exec(path)?.[1],
  // The number must end the path, and a title may stand before it: "/red-apple-image123" gives
  // "123".
  dreamstime: ({ path }) => /^\/[^/]+-(?:image|video)(\d+)$/.exec(path)?.[1],
  // A missing parameter gives null here, while the two patterns above give undefined. Those who
  // call these functions have to cope with both.
  pond5: ({ query }) => query.get('itemid'),
};

/** Where a file's number stands on the first page of the online files. */
const NUMBERS: Partial<Record<AgencyId, { path: string; before: string }>> = {
  depositphotos: { path: '/files.html', before: '"online-table-row" id="' },
  dreamstime: { path: '/account/online-files', before: 'File ID ' },
};

/** What sites do to the lists of files. */
export const LIST_HABITS: Record<string, Habit> = {
  'counts that differ': {
    does: 'counts a file less on every second page of a list',
    // Pond5 counts in one place only.
    sites: without('pond5', changeCounts((count, { params, query }) => {
      // The number in the path comes first, then either parameter of the query, and a page that
      // has none of them is the first. So "/files/page4.html" turns a count of 120 into 119, while
      // "/files.html" is page 1 and keeps 120.
      const page = Number(params.number ?? query.get('pg') ?? query.get('page') ?? 1);
      return count - (page % 2 === 0 ? 1 : 0);
    })),
  },
  'counts too high': {
    does: 'counts two files more than it lists, also where there are none',
    sites: changeCounts(count => count + 2),
  },
  'counts too low': {
    does: 'counts a file less than it lists, where there are several',
    sites: changeCounts(count => (count > 1 ? count - 1 : count)),
  },
  'uploads counted as files': {
    does: 'counts three times as many files on its first page, as it takes all uploads for them',
    sites: { adobe: { pages: () => ({ '/': rewrite(text => text.replace(COUNTS.adobe!.number, count => String(Number(count) * 3))) }) } },
  },
  'files listed twice': {
    does: 'lists some files twice',
    sites: among(EVERY_AGENCY, {
      // Both copies are the same object and stand side by side, so the order of the list stays as
      // it was. Files 15, 30 and 45 come twice, file 40 once.
      books: ({ account }) => {
        account.items = account.items.flatMap(item => (item.id % 15 === 0 ? [item, item] : [item]));
      },
    }),
  },
  'files without a name': {
    does: 'has lost the names and keywords of some files',
    sites: among(EVERY_AGENCY, { books: changeFiles(10, () => ({ name: '', title: '', keywords: [] })) }),
  },
  'quotes in names': {
    does: 'has files whose names and titles hold quotes, entities and tags',
    sites: among(['getty', 'pond5', 'shutterstock'], {
      books: changeFiles(10, ({ name, title }) => ({ name: `5" ${name}`, title: `“Café” &amp; 5" <b>${title}</b>` })),
    }),
  },
  'another order': {
    does: 'sorts its files by their titles on the second day',
    sites: among(['getty', 'pond5', 'shutterstock'], {
      on: between(2, 2),
      // Sorts the account's own array in place. The void drops the array that sort returns.
      books: ({ account }) => void account.items.sort((a, b) => a.file.title.localeCompare(b.file.title)),
      hides: (entry, day) => isReviewedSince(day.startedAt, entry, day),
    }),
  },
  'renamed files': {
    does: 'has other names for some files from the third day on, also in what was sold before',
    sites: among(['adobe', 'depositphotos', 'dreamstime'], {
      on: between(3, Infinity),
      books: changeFiles(5, ({ name, title }) => ({ name: `new_${name}`, title: `${title}, new` })),
    }),
  },
  'titles like notices': {
    does: 'has files whose titles read like what the site says itself',
    sites: among(['depositphotos', 'dreamstime'], {
      books: changeFiles(4, ({ id }) => ({
        title: ['Press & hold the button', 'Planner, 1 of 12 pages', 'Showing 1 - 3 of 5 fingers'][id % 3]!,
      })),
    }),
  },
  'files put back': {
    does: 'takes some files off its lists on the second day and puts them back on the fourth',
    sites: among(['adobe', 'depositphotos', 'dreamstime'], {
      on: between(2, 3),
      // File 27 goes, as 27 is 2 * 12 + 3, and file 24 stays. The remainder has to agree with the
      // one in hides below.
      books: ({ account }) => { account.items = account.items.filter(({ id }) => id % 12 !== 3); },
      // Whether the others are still there is looked up once a month.
      hides: entry => entry.startsWith('file') && Number(/\d+$/.exec(entry)) % 12 === 3,
    }),
  },
  'a file without a number': {
    does: 'shows the newest file without its number',
    sites: Object.fromEntries(Object.entries(NUMBERS).map(([id, { path, before }]): [string, Ways] => [id, {
      // Looks for the words before the number together with the number, and puts back the words
      // alone: "File ID 812" becomes "File ID ". As the pattern is a plain text, just the first
      // place that matches is changed.
      pages: day => ({ [path]: rewrite(text => text.replace(before + findNewestFile(day), before)) }),
      // Compares the whole entry, so that file 8120 is not taken for file 812.
      hides: (entry, day) => entry === `file ${findNewestFile(day)}`,
    }])),
  },
  'files without details': {
    does: 'fails whenever it is asked for the details of some files',
    sites: Object.fromEntries(Object.entries(DETAILS).map(([id, getFile]): [string, Ways] => [id, {
      trouble: request => {
        const file = getFile(request);
        // Broken files end in 07, 27, 47, 67 or 87. Numbers 7, 47 and 87 fail with 500, while 27
        // and 67 fail with 410, so both kinds of failure occur. The same file gets the same status
        // however often it is asked for.
        return isBroken(file) ? { kind: 'status', status: Number(file) % 40 === 7 ? 500 : 410 } : null;
      },
      // Takes the digits at the end of the entry. An entry that has none gives undefined, which
      // isBroken answers with false.
      hides: entry => entry.startsWith('file') && isBroken(/\d+$/.exec(entry)?.[0]),
    }])),
  },
  'a day without details': {
    does: 'refuses the details of all files with status 429 on the first day',
    sites: Object.fromEntries(Object.entries(DETAILS).map(([id, getFile]): [string, Ways] => [id, {
      on: between(1, 1),
      // Any number will do here, whichever file it is. Requests without one get null, which means
      // no trouble.
      trouble: request => (getFile(request) ? { kind: 'status', status: 429 } : null),
      silence: 'some',
    }])),
  },
  'lists that have moved': {
    does: 'has no page where it lists files, until the third day',
    sites: Object.fromEntries(Object.entries(FILE_LISTS).map(([id, paths]): [string, Ways] => [id, {
      on: between(1, 2),
      // The patterns of FILE_LISTS must stay without the g flag. With it, test would remember
      // where its last match ended and could miss the next request for the same page.
      trouble: ({ path }) => (paths.test(path) ? { kind: 'status', status: 404 } : null),
      // With the lists gone, this holds for the entries of all files and not for a chosen few.
      hides: entry => entry.startsWith('file'),
      silence: 'some',
    }])),
  },
  'a review list that hangs': {
    does: 'gives no answer to who asks for the files in review, on the second and the third day',
    sites: Object.fromEntries(Object.entries(ARE_IN_REVIEW).map(([id, isAsked]): [string, Ways] => [id, {
      on: between(2, 3),
      // Only the list in review hangs. The lists of online files go on answering, so a reader gets
      // a part of the files but not all.
      trouble: request => (isAsked(request) ? { kind: 'hang' } : null),
      // What comes online between two updates of a day is found in that list only.
      hides: (entry, day) => isReviewedSince(day.now - DAY_MS / 2, entry, day),
      silence: 'some',
    }])),
  },
};

/** Gives every so many files other names, also where they were sold. */
function changeFiles(distance: number, change: (file: StockFile) => Partial<StockFile>): Ways['books'] {
  // Returns a function for books that replaces the account's lists and leaves the old items and
  // sales as they were. This matters if others still hold these objects.
  return ({ account }) => {
    // The new items are kept by their number, since the list and the sales must both find them.
    // With a distance of 10, files 10 and 20 are changed and file 25 is not. What change leaves
    // out of its result keeps its old value.
    const changed = new Map(account.items.filter(({ id }) => id % distance === 0).map(item => [
      item.id, { ...item, file: { ...item.file, ...change(item.file) } },
    ]));
    // An item that is not in the map is passed on as it is, in its old place.
    account.items = account.items.map(item => changed.get(item.id) ?? item);
    // A sale holds its item itself, so without this step older sales would go on showing the old
    // name. A sale whose file is no longer among the items finds nothing in the map and keeps what
    // it had.
    account.sales = account.sales.map(sale => ({ ...sale, item: changed.get(sale.item.id) ?? sale.item }));
  };
}

/**
 * Makes the pages of every agency in COUNTS pass their numbers through the given function. It gets
 * the request too, as a count may depend on the page that was asked for.
 */
function changeCounts(change: (count: number, request: SiteRequest) => number): Habit['sites'] {
  return Object.fromEntries(Object.entries(COUNTS).map(([id, { paths, number }]): [string, Ways] => {
    // The patterns look at the words around a number without taking them into the match. So count
    // is digits alone, and Number can read it: of "Showing 1 - 3 of 5" just the 5 is handed on and
    // replaced. All counts of a page are changed, as the patterns have the g flag.
    const changePage = rewrite((text, request) => text.replace(number, count => String(change(Number(count), request))));
    return [id, { pages: () => Object.fromEntries(paths.map(path => [path, changePage])) }];
  }));
}

/**
 * Takes one agency out by its name and gathers the others in a new object, so the sites passed in
 * are not changed.
 */
function without(agencyId: AgencyId, { [agencyId]: _, ...sites }: Habit['sites']): Habit['sites'] {
  return sites;
}

function findNewestFile({ account, now }: HabitDay): number {
  // The newest file is the one with the highest number, whatever its dates say. The filter makes a
  // new array, so sorting it does not disturb the account's order. At least one file must be
  // online, or reading the id throws.
  return account.items.filter(item => getStage(item, now) === 'online').sort((a, b) => b.id - a.id)[0]!.id;
}

function isBroken(id: string | null | undefined): boolean {
  // True for 7, 27, 47 and so on. Null counts as 0 and undefined as NaN, and neither leaves a
  // remainder of 7, so a request without a file is never broken.
  return Number(id) % 20 === 7;
}
