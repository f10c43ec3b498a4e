import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { type IncomingMessage, type ServerResponse, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';

import type { AgencyId } from '../../app/src/shared/agencies.ts';
import { createAdobe } from './adobe.ts';
import { type Contributor, createContributor } from './contributor.ts';
import { createDepositphotos } from './depositphotos.ts';
import { createDreamstime } from './dreamstime.ts';
import { createGetty } from './getty.ts';
import { createPond5 } from './pond5.ts';
import { answerRate } from './rates.ts';
import { createShutterstock } from './shutterstock.ts';
import {
  BOT_CHECK_ANSWER, CODE_FORM, type Hosts, type Route, type Site, type SiteAnswer, type SiteRequest, type Trouble,
  createBotCheck, page, redirect, WRONG_DETAILS,
} from './site.ts';

const creators: Record<AgencyId, (site: Site) => Hosts> = {
  adobe: createAdobe,
  pond5: createPond5,
  depositphotos: createDepositphotos,
  shutterstock: createShutterstock,
  dreamstime: createDreamstime,
  getty: createGetty,
};

const agencyIds = Object.keys(creators) as AgencyId[];

interface RunningSite {
  site: Site;
  sessions: Set<string>;
}

export interface Sites extends Record<AgencyId, Site> {
  /** For the environment variable `BRINDLEMARK_ADDRESSES`: the application then uses these sites. */
  addressesFile: string;
  stop(): Promise<void>;
}

/** Serves a small invented site for each agency, all on this computer. */
export async function startSites(port = 0, contributor = createContributor()): Promise<Sites> {
  const running = new Map<string, RunningSite>();
  const server = createServer((request, response) => void answer(request, response));
  server.listen(port, '127.0.0.1');
  await once(server, 'listening');
  const usedPort = (server.address() as AddressInfo).port;
  for (const id of agencyIds) running.set(id, createSite(id, usedPort, contributor));

  const folder = mkdtempSync(join(tmpdir(), 'brindlemark-sites-'));
  const addressesFile = join(folder, 'addresses.json');
  const agencies = Object.fromEntries(agencyIds.map(id => [id, listOrigins(id)]));
  // The main process can't resolve names under .localhost everywhere.
  writeFileSync(addressesFile, JSON.stringify({ agencies, exchangeRates: `http://127.0.0.1:${usedPort}` }));

  async function answer(message: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(message.url!, `http://${message.headers.host}`);
    const rate = answerRate(url);
    if (rate) return void response.writeHead(200, rate.headers).end(rate.body);
    const [hostName, agencyId] = url.hostname.split('.');
    const { site, sessions } = running.get(agencyId!) ?? {};
    const host = Object.keys(site?.hosts ?? {}).find(name => name.toLowerCase() === hostName);
    if (!site || !sessions || !host) return void response.writeHead(404).end();

    const session = /session=([\w-]+)/.exec(message.headers.cookie ?? '')?.[1];
    const isFirstVisit = session === undefined && sessions.size === 0;
    const greeting = site.knowsVisitors && isFirstVisit ? site.openSession() : null;
    if (site.knowsVisitors && session) sessions.add(session);
    const [route, params] = findRoute(site.hosts[host]!, message.method!, url.pathname);
    const request: SiteRequest = {
      method: message.method!,
      host,
      path: url.pathname,
      params,
      query: url.searchParams,
      form: new URLSearchParams(await text(message)),
      headers: message.headers,
      isSignedIn: greeting !== null || (session !== undefined && sessions.has(session)),
    };
    site.requests.push(request);
    site.onRequest(request);
    if (request.path === BOT_CHECK_ANSWER) site.trouble = null;
    const trouble = takeTrouble(site, request);
    if (trouble?.kind === 'hang') return site.onHang(request);
    if (trouble?.kind === 'drop') return void response.destroy();
    if (trouble?.kind === 'nonsense') return void response.end('%!&"§ 0x1F {');
    if (trouble?.kind === 'late') await sleep(trouble.ms);
    const { status = 200, headers, body } = await getAnswer(trouble, site, () => route(request));
    response.writeHead(status, { ...greeting, ...headers }).end(body);
  }

  function listOrigins(id: AgencyId): Record<string, string> {
    const { site } = running.get(id)!;
    return Object.fromEntries(Object.keys(site.hosts).map(host => [host, site.getOrigin(host)]));
  }

  async function stop(): Promise<void> {
    rmSync(folder, { recursive: true });
    server.close();
    server.closeAllConnections();
  }

  const sites = Object.fromEntries(agencyIds.map(id => [id, running.get(id)!.site])) as Record<AgencyId, Site>;
  return { ...sites, addressesFile, stop };
}

function createSite(id: AgencyId, port: number, contributor: Contributor): RunningSite {
  const sessions = new Set<string>();
  const site: Site = {
    hosts: {},
    contributor,
    account: { username: `ada@${id}.example`, password: `"Open\\Sesame" for ${id}` },
    asksFor: 'nothing',
    trouble: null,
    onRequest: () => {},
    onHang: () => {},
    knowsVisitors: false,
    isGenerous: false,
    speed: 1,
    requests: [],
    expireSessions: () => sessions.clear(),
    getOrigin: host => `http://${host.toLowerCase()}.${id}.localhost:${port}`,
    openSession: () => {
      const session = randomUUID();
      sessions.add(session);
      return { 'set-cookie': `session=${session}; Domain=${id}.localhost; Path=/; HttpOnly` };
    },
    accepts: (username, password) => username === site.account.username && password === site.account.password,
    signIn: (username, password, form, target) => {
      if (!site.accepts(username, password)) return page('Sign in', WRONG_DETAILS + form);
      return site.asksFor === 'code' ? page('One more step', CODE_FORM) : redirect(target, site.openSession());
    },
  };
  site.hosts = creators[id](site);
  return { site, sessions };
}

function findRoute(routes: Record<string, Route>, method: string, path: string): [Route, Record<string, string>] {
  const wanted = method === 'GET' ? path : `${method} ${path}`;
  if (routes[wanted]) return [routes[wanted], {}];
  for (const [pattern, route] of Object.entries(routes)) {
    const params = matchPath(pattern, wanted);
    if (params) return [route, params];
  }
  return [() => notFound(path), {}];
}

/** The trouble that this request meets; null when it gets its answer. */
function takeTrouble(site: Site, request: SiteRequest): Trouble | null {
  const { trouble } = site;
  if (typeof trouble === 'function') return trouble(request);
  const { path } = request;
  if (!trouble || !matchPath(trouble.path ?? path, path)) return null;
  if (trouble.times !== undefined) {
    trouble.times -= 1;
    if (trouble.times === 0) site.trouble = null;
  }
  return trouble;
}

/** The values of the pattern's placeholders; null when the path doesn't fit it. */
function matchPath(pattern: string, path: string): Record<string, string> | null {
  const source = pattern.replace(/[.*+?^${}()|[\]\\]/g, '\\$&').replace(/:(\w+)/g, '(?<$1>[^/]+)');
  const match = new RegExp(`^${source}$`).exec(path);
  return match && { ...match.groups };
}

function getAnswer(
  trouble: Trouble | null, site: Site, answer: () => SiteAnswer | Promise<SiteAnswer>,
): SiteAnswer | Promise<SiteAnswer> {
  if (trouble?.kind === 'botCheck') return createBotCheck(site);
  if (trouble?.kind !== 'status') return answer();
  // The browser tells a page nothing of such an answer until its script has read all of it.
  const { headers, body } = page('Sorry');
  return { status: trouble.status, headers: { ...headers, 'cache-control': 'no-store' }, body };
}

function notFound(path: string): SiteAnswer {
  // Every site shows its challenge in a frame like this.
  return path.startsWith('/captcha-delivery/') ? page('Are you human?') : { ...page('Not found'), status: 404 };
}
