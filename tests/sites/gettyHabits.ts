import { json, type Site, type SiteAnswer, type SiteRequest } from './site.ts';

/** Odd things that Getty's sites do now and then. Each function begins one of them, and returns what ends it. */

type End = () => void;

type Change = (answer: SiteAnswer, request: SiteRequest) => SiteAnswer;

/** Only half of the files of each batch come, although its row counts all of them. */
export function halveBatches(site: Site): End {
  return changeAnswers(site, 'contributor', '/api/submission/v1/submission_batches/:id/contributions', ({ body }) => {
    return json(halve(JSON.parse(String(body))));
  });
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
