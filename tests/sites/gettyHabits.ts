import { json, page, type Site, type SiteAnswer, type SiteRequest } from './site.ts';

/** Odd things that Getty's sites do now and then. Each function begins one of them, and returns what ends it. */

const STATEMENTS = 'POST /Reports/Royalties';

type End = () => void;

type Change = (answer: SiteAnswer, request: SiteRequest) => SiteAnswer;

/** Only half of the files of each batch come, although its row counts all of them. */
export function halveBatches(site: Site): End {
  return changeAnswers(site, 'contributor', '/api/submission/v1/submission_batches/:id/contributions', ({ body }) => {
    return json(halve(JSON.parse(String(body))));
  });
}

/** Whoever asks for a statement gets an apology, with status 200. */
export function apologise(site: Site): End {
  return changeAnswers(site, 'accountManagement', STATEMENTS, () => page('Something went wrong'));
}

/** The month's statements can't be made: those of all contracts and channels. */
export function breakStatements(site: Site, month: string): End {
  return changeStatements(site, month, () => ({ ...page('Server error'), status: 500 }));
}

/** The month's statements of one contract are not out yet, while those of the others are. */
export function holdBackStatements(site: Site, month: string, contractId: string): End {
  return changeStatements(site, month, (answer, { form }) => {
    return form.get('contractId') === contractId ? page('No royalties in this month') : answer;
  });
}

/** The month's statements come with half of their rows. */
export function halveStatements(site: Site, month: string): End {
  return changeStatements(site, month, answer => changeRows(answer, halve));
}

/** The month's statements were taken back and issued again: with other invoices, and without what they had last. */
export function reissueStatements(site: Site, month: string): End {
  return changeStatements(site, month, answer => changeRows(answer, (rows, headings) => {
    const column = headings.indexOf('Invoice Number');
    return rows.slice(0, Math.max(rows.length - 1, 1)).map(row => row.with(column, `R${row[column]}`));
  }));
}

function changeStatements(site: Site, month: string, change: Change): End {
  return changeAnswers(site, 'accountManagement', STATEMENTS, (answer, request) => {
    const { form } = request;
    return `${form.get('Years')}-${form.get('Months')}` === month ? change(answer, request) : answer;
  });
}

function changeRows(answer: SiteAnswer, change: (rows: string[][], headings: string[]) => string[][]): SiteAnswer {
  const [headings = [], ...rows] = String(answer.body).trimEnd().split('\r\n').map(line => line.split('\t'));
  if (rows.length === 0) return answer;
  return { ...answer, body: [headings, ...change(rows, headings)].map(cells => cells.join('\t')).join('\r\n') };
}

function changeAnswers(site: Site, host: string, path: string, change: Change): End {
  const routes = site.hosts[host]!;
  const usual = routes[path]!;
  routes[path] = async request => change(await usual(request), request);
  return () => { routes[path] = usual; };
}

function halve<Entry>(list: Entry[]): Entry[] {
  return list.slice(0, Math.ceil(list.length / 2));
}
