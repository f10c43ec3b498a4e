import { DAY_MS } from '../../../app/src/shared/calendar.ts';
import { CONTRACTS, PUBLIC_AFTER_MS } from '../records/getty.ts';
import { json, page, redirect, type Route } from '../site.ts';
import { between, draw, type Habit, type HabitDay, isReviewedSince, rewrite } from './habit.ts';

const STATEMENTS = 'POST /Reports/Royalties';
const BATCHES = '/api/submission/v1/submission_batches';

interface BatchList {
  items: { created_at: string }[];
}

/** What Getty Images does with its monthly statements and batches of uploads. */
export const GETTY_HABITS: Record<string, Habit> = {
  'an apology for statements': {
    does: 'answers with a page that excuses itself to who asks for a statement on the first day',
    sites: {
      getty: {
        on: between(1, 1),
        pages: () => ({ [STATEMENTS]: () => () => page('Something went wrong') }),
        hides: entry => entry.startsWith('sale'),
      },
    },
  },
  'a week without November': {
    does: 'excuses itself in the first week to who asks for a statement of November',
    sites: {
      getty: {
        on: between(1, 7),
        pages: () => ({
          [STATEMENTS]: show => request => (request.form.get('Months') === '11' ? redirect('/Error') : show(request)),
        }),
        hides: entry => entry.startsWith('sale 2025-11'),
      },
    },
  },
  'no contract to choose': {
    does: 'has the royalties of all contracts in one statement',
    sites: {
      getty: { pages: () => ({ '/Reports/Export': rewrite(text => text.replace(/(?<="contractId":\[)[^\]]*/, '')) }) },
    },
  },
  'no month to choose': {
    does: 'offers years without their months',
    sites: {
      getty: { pages: () => ({ '/Reports/Export': rewrite(text => text.replace(/(?<="statementMonth":\[)[^\]]*/, '')) }) },
    },
  },
  'some apologies': {
    does: 'excuses itself to every third who asks for a statement on the first day',
    sites: {
      getty: {
        on: between(1, 1),
        pages: ({ requests }) => ({
          [STATEMENTS]: show => request => (requests.length % 3 === 0 ? page('Something went wrong') : show(request)),
        }),
        hides: entry => entry.startsWith('sale'),
      },
    },
  },
  'four apologies': {
    does: 'excuses itself four times in a row on the first day, when it is asked for a statement of November',
    sites: {
      getty: {
        on: between(1, 1),
        pages: () => {
          let apologies = 0;
          return {
            [STATEMENTS]: show => request => {
              if (apologies > 0 || request.form.get('Months') === '11') apologies += 1;
              return apologies > 0 && apologies <= 4 ? page('Something went wrong') : show(request);
            },
          };
        },
      },
    },
  },
  'an hour of apologies': {
    does: 'excuses itself for a while on the first day, when it has shown some statements',
    sites: {
      getty: {
        on: between(1, 1),
        pages: () => {
          let [statements, apologies] = [0, 0];
          return {
            [STATEMENTS]: rewrite(text => {
              if (text.includes('Invoice Number')) statements += 1;
              if (statements < 6 || apologies > 20) return text;
              apologies += 1;
              return '<h1>Something went wrong</h1>';
            }),
          };
        },
        silence: 'all',
      },
    },
  },
  'a total below': {
    does: 'writes the total below each statement',
    sites: {
      getty: {
        pages: () => ({
          [STATEMENTS]: rewrite(text => text.replace(/(?<=^\uFEFF(.*)\r\n[^]*)$/, (_, columns: string) => {
            return columns.replace(/[^\t]+/g, name => ({ Name: 'Total', 'Gross Royalty in USD': '99.99' })[name] ?? '');
          })),
        }),
      },
    },
  },
  'half a batch': {
    does: 'leaves out half of the files of each batch on the first day',
    sites: {
      getty: {
        on: between(1, 1),
        pages: () => ({
          [`${BATCHES}/:id/contributions`]: changeJson((items: object[]) => items.slice(0, items.length / 2)),
        }),
        hides: isAwaited,
        hasTwoUpdates: true,
      },
    },
  },
  'two batches that fail': {
    does: 'answers with status 500 to who asks for the files of October’s batches, on the first four days',
    sites: {
      getty: {
        on: between(1, 4),
        trouble: ({ path }) => (path.startsWith(`${BATCHES}/202510`) ? { kind: 'status', status: 500 } : null),
        hides: isAwaited,
        silence: 'some',
      },
    },
  },
  'all batches fail': {
    does: 'answers with status 500 to who asks for the files of any batch, on the first four days',
    sites: {
      getty: {
        on: between(1, 4),
        trouble: ({ path }) => (path.startsWith(`${BATCHES}/`) ? { kind: 'status', status: 500 } : null),
        hides: isAwaited,
        silence: 'some',
      },
    },
  },
  'contracts apart': {
    does: 'brings out the statements of the second contract five days after those of the first',
    sites: {
      getty: {
        on: ({ now }) => new Date(now).getUTCDate() < 20,
        pages: ({ now }) => ({
          [STATEMENTS]: show => request => {
            const { Years: year, Months: month, contractId } = Object.fromEntries(request.form);
            const isLatest = Date.UTC(Number(year), Number(month)) > now - 30 * DAY_MS;
            return isLatest && contractId === CONTRACTS.video ? page('No royalties in this month') : show(request);
          },
        }),
        hides: (entry, day) => {
          const lastMonth = new Date(day.now - 20 * DAY_MS).toISOString().slice(0, 7);
          return entry.startsWith(`sale ${lastMonth}`) && isOfVideo(entry, day);
        },
      },
    },
  },
  'apologies for a contract': {
    does: 'excuses itself for some days in March to who asks for a statement of the second contract',
    sites: {
      getty: {
        on: ({ now }) => now > Date.parse('2026-03-01') && now < Date.parse('2026-03-20'),
        pages: () => ({
          [STATEMENTS]: show => request => {
            return request.form.get('contractId') === CONTRACTS.video ? page('Something went wrong') : show(request);
          },
        }),
        hides: isOfVideo,
      },
    },
  },
  'other invoice numbers': {
    does: 'makes the statements of January anew in March, with other invoice numbers',
    sites: {
      getty: {
        on: ({ now }) => now > Date.parse('2026-03-01'),
        pages: () => ({
          [STATEMENTS]: rewrite((text, { form }) => {
            if (form.get('Months') !== '01') return text;
            return text.replace(/(?<=^(?:[^\t\n]*\t){4})\d+/gm, invoice => String(Number(invoice) + 7));
          }),
        }),
      },
    },
  },
  'half a statement': {
    does: 'shows only half of a statement of January to who asks for it first on a day in March',
    sites: {
      getty: {
        on: ({ now }) => now > Date.parse('2026-03-01'),
        pages: ({ requests }) => ({
          [STATEMENTS]: rewrite((text, { form }) => {
            const isRepetition = requests.filter(request => String(request.form) === String(form)).length > 1;
            if (form.get('Months') !== '01' || isRepetition) return text;
            const lines = text.split('\r\n');
            return lines.slice(0, Math.ceil(lines.length / 2)).join('\r\n');
          }),
        }),
      },
    },
  },
  'withdrawn royalties': {
    does: 'takes some royalties of January back in March',
    sites: {
      getty: {
        on: ({ now }) => now > Date.parse('2026-03-01'),
        books: ({ account }) => {
          account.sales = account.sales.filter(sale => draw(sale, 4) > 0.2 || new Date(sale.time).getUTCMonth() !== 0);
        },
      },
    },
  },
  'a month in the archive': {
    does: 'answers with status 500 to who asks for a statement of December',
    sites: {
      getty: {
        trouble: ({ path, form }) => {
          return path === '/Reports/Royalties' && form.get('Months') === '12' ? { kind: 'status', status: 500 } : null;
        },
        hides: entry => entry.startsWith('sale 2025-12'),
      },
    },
  },
  'young batches only': {
    does: 'lists only the batches of the last two months',
    sites: {
      getty: {
        pages: ({ now }) => ({
          [BATCHES]: changeJson(({ items }: BatchList) => {
            const young = items.filter(batch => Date.parse(batch.created_at) > now - 60 * DAY_MS);
            return { items: young, meta: { total_items: young.length } };
          }),
        }),
        hides: isAwaited,
      },
    },
  },
  'a closed portfolio': {
    does: 'refuses the public portfolio with status 403 on the second and the third day',
    sites: {
      getty: {
        on: between(2, 3),
        trouble: ({ path }) => (path.startsWith('/portfolio/') ? { kind: 'status', status: 403 } : null),
        silence: 'some',
      },
    },
  },
  'a renamed portfolio': {
    does: 'has the public portfolio at another address from the second day on',
    sites: {
      getty: {
        on: ({ number }) => number > 1,
        pages: () => ({
          '/Account/Profile': rewrite(text => text.replace(/(?<=\/portfolio\/)[\w-]+/g, 'renamed')),
          '/portfolio/:name': show => request => (
            request.params.name === 'renamed' ? show(request) : { ...page('Not found'), status: 404 }),
        }),
      },
    },
  },
  'an account page in trouble': {
    does: 'answers with status 500 on the second day to who asks for the contributor’s details',
    sites: {
      getty: {
        on: between(2, 2),
        trouble: ({ path }) => (path === '/Account/Profile' ? { kind: 'status', status: 500 } : null),
        silence: 'some',
      },
    },
  },
  'a short session': {
    does: 'sends its visitors back to where they came from after 30 statements, and refuses them after four batches until they load its page again',
    sites: {
      getty: {
        pages: () => {
          let [statements, batches] = [0, 0];
          const limit = (show: Route): Route => request => {
            return statements > 30 ? redirect(`http://${request.headers.host}/`.replace(/accountmanagement/i, 'contributor')) : show(request);
          };
          const count = (change: (count: number) => number) => (show: Route): Route => request => {
            statements = change(statements);
            return show(request);
          };
          return {
            '/Account': limit, '/Reports/Export': limit, '/sso': count(() => 0),
            [STATEMENTS]: show => count(number => number + 1)(limit(show)),
            '/contribute/batches': show => request => {
              batches = 0;
              return show(request);
            },
            [`${BATCHES}/:id/contributions`]: show => request => {
              batches += 1;
              return batches > 4 ? { ...json({}), status: 401 } : show(request);
            },
          };
        },
      },
    },
  },
  'pages for a country': {
    does: 'leads to another subdomain who looks at the public portfolio',
    sites: {
      getty: {
        pages: () => ({
          '/portfolio/:name': show => request => {
            const { host, path, query, headers } = request;
            return host === 'public' ? redirect(`http://${headers.host}`.replace('public', 'nl') + `${path}?${query}`) : show(request);
          },
        }),
      },
    },
  },
  'a guarded portfolio': {
    does: 'refuses the further pages of the public portfolio with status 429 on the first day',
    sites: {
      getty: {
        on: between(1, 1),
        trouble: ({ path, query }) => {
          const isFurther = path.startsWith('/portfolio/') && Number(query.get('page') ?? 1) > 1;
          return isFurther ? { kind: 'status', status: 429 } : null;
        },
        // Without the narrower grid, the first pages show too little of the older files.
        isGenerous: true,
        hides: isAwaited,
      },
    },
  },
};

function changeJson<Data>(change: (data: Data) => unknown): (show: Route) => Route {
  return show => async request => json(change(JSON.parse(String((await show(request)).body))));
}

/** Whether the entry is one of the royalties of the second contract. */
function isOfVideo(entry: string, { account }: HabitDay): boolean {
  const isOfFile = account.sales.some(({ item }) => item.file.kind === 'video' && entry.endsWith(` ${item.id}`));
  return entry.startsWith('sale') && (isOfFile || entry.endsWith('video__'));
}

/** Whether the entry is a file that buyers could not see when the site took on the habit: only its batch tells of it. */
function isAwaited(entry: string, day: HabitDay): boolean {
  return isReviewedSince(day.startedAt - PUBLIC_AFTER_MS, entry, day);
}
