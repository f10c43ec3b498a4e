import { createGettyAccountPages } from './gettyAccount.ts';
import { createGettyPublicPages } from './gettyPublic.ts';
import { PRIVATE_TEXTS, createBatchRow, createContribution, listBatches } from './records/getty.ts';
import {
  CHALLENGE, forMembers, type Hosts, json, leadOn, more, page, type Route, showOne, showSignIn, type Site, type SiteAnswer,
  takePage, UNSEEN_CHALLENGE,
} from './site.ts';

const USERNAME_FORM = `<form method="post" action="/username">
  <input name="username"><button class="g-recaptcha" disabled>Next</button>
</form>${UNSEEN_CHALLENGE}`;
const PASSWORD_FORM = `<form method="post" action="/password">
  <input name="password" type="password"><button disabled>Sign in</button>
</form>`;

export function createGetty(site: Site): Hosts {
  const { accountManagement, identity, openAccount } = createGettyAccountPages(site);
  let username: string | null = null;
  return {
    contributor: {
      '/': forMembers('/sign-in', () => contributorPage(site, 'Contributor home')),
      '/sign-in': ({ isSignedIn }) => {
        if (isSignedIn) return leadOn(site, '/');
        return page('Sign in', showSignIn(site, site.asksFor === 'challenge' ? USERNAME_FORM + CHALLENGE : USERNAME_FORM));
      },
      'POST /username': ({ form }) => {
        username = form.get('username');
        return page('Sign in', showSignIn(site, PASSWORD_FORM));
      },
      'POST /password': ({ form }) => {
        return site.signIn(username, form.get('password'), showSignIn(site, PASSWORD_FORM), `${site.getOrigin('accountManagement')}/`);
      },
      '/account': forMembers('/sign-in', openAccount),
      '/account-management': forMembers('/sign-in', openAccount),
      '/contribute': forMembers('/sign-in', () => batchCards(site)),
      '/contribute/batches': () => contributorPage(site, 'Batches'),
      '/api/account/v1/users/current': forApi(() => {
        return json({ name: PRIVATE_TEXTS.legalName, email: PRIVATE_TEXTS.email });
      }),
      '/api/submission/v1/submission_batches': forApi(({ query }) => batchList(site, query)),
      '/api/submission/v1/submission_batches/:id/contributions': forApi(({ params }) => {
        const batch = listBatches(site).find(({ id }) => String(id) === params.id);
        return batch ? json(batch.items.map(item => shorten(site, createContribution(site, item)))) : { status: 404 };
      }),
    },
    accountManagement,
    identity,
    public: createGettyPublicPages(site),
    nl: createGettyPublicPages(site),
  };
}

/** A bare site leaves out what it would deny. */
function shorten({ isGenerous }: Site, row: object): object {
  return Object.fromEntries(Object.entries(row).filter(([, value]) => isGenerous || (value !== null && value !== false)));
}

/**
 * The pages are there for everybody: whoever has no session is sent away by the page's own script, when the first answer
 * to it says so. The menu comes late, too. What opens in the same window is taken for one of the script's own pages.
 */
function contributorPage(site: Site, title: string): SiteAnswer {
  const [link] = showOne(site, [
    '<a href="/account" target="_blank"> Account\n Management </a>',
    '<a href="/account-management" target="_blank">Konto</a>',
    `<a href="/account?to=${new URL(site.getOrigin('accountManagement')).host}" target="_blank">Konto</a>`,
  ]);
  return page(title, `
    <nav></nav>
    <script>
      addEventListener('click', event => { if (event.target.target === '') event.preventDefault(); });
      fetch('/api/account/v1/users/current').then(({ status }) => {
        if (status === 401) setTimeout(() => location.assign('/sign-in'), ${400 / site.speed});
      });
      setTimeout(() => {
        document.querySelector('nav').innerHTML = ${JSON.stringify(more(site, '<a href="/contribute">Upload</a> ') + link)};
      }, ${900 / site.speed});
    </script>`);
}

function batchList(site: Site, query: URLSearchParams): SiteAnswer {
  const { items, total } = takePage(listBatches(site), Number(query.get('page')), Number(query.get('page_size')));
  return json({ items: items.map(batch => createBatchRow(site, batch)), meta: { total_items: total } });
}

/** The batches as the contributor sees them. Their items come when they are asked for, and one of them twice. */
function batchCards(site: Site): SiteAnswer {
  const cards = listBatches(site).map(({ id, name, type, items }) => {
    const rows = items.map(item => {
      const row = createContribution(site, item);
      return `<tr data-cy="row-${row.id}">
        <td data-cy="contribution-id-${row.id}">${row.master_id ?? ''}</td>
        <td data-cy="table-contribution-file-name-${row.id}"> ${row.file_name} </td>
        <td data-cy="table-contribution-headline-${row.id}">${row.headline}</td>
        <td data-cy="table-contribution-status-${row.id}">${row.status}</td>
      </tr>`;
    });
    return {
      rows: `<table data-cy="filled-contributions-table">${[...rows, rows[0]].join('')}</table>`,
      card: `<section data-cy="submission-batch-list-item">
        <a href="/contribute/batches/${id}" data-cy="submission-batch-name">${name}</a>
        <b data-cy="submission-type-label">${type}</b> <p>Created | Web</p>
        <i data-cy="batch-status-counts-accepted">${items.length} accepted</i>
        <button data-cy="submission-batch-show-details-button">Show</button>
      </section>`,
    };
  });
  return page('Batches', `<main></main>
    <button aria-label="Go to next page">Next</button>
    <script>
      const cards = ${JSON.stringify(cards)};
      const [main, next] = [document.querySelector('main'), document.querySelector('[aria-label]')];
      const show = first => {
        // The last card of a page comes again on the next one.
        const shown = cards.slice(Math.max(first - 1, 0), first + 5);
        main.innerHTML = shown.map(({ card }) => card).join('');
        main.querySelectorAll('button').forEach((button, index) => {
          const showRows = () => button.insertAdjacentHTML('afterend', shown[index].rows);
          button.onclick = () => setTimeout(showRows, ${300 / site.speed});
        });
        next.disabled = first + 5 >= cards.length;
        next.onclick = () => setTimeout(show, ${300 / site.speed}, first + 5);
      };
      setTimeout(show, ${500 / site.speed}, 0);
    </script>`);
}

function forApi(route: Route): Route {
  return request => (request.isSignedIn ? route(request) : { ...json({ error: 'Unauthorized' }), status: 401 });
}
