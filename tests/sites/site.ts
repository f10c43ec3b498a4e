import { setTimeout as sleep } from 'node:timers/promises';

import { DAY_MS } from '../../app/src/shared/calendar.ts';
import type { Contributor } from './contributor.ts';

/** One agency's stand-in site: what its pages can ask of it, and what a test can make it do. */

export interface SiteRequest {
  method: string;
  /** The name of the host among the application's addresses: "contributor". */
  host: string;
  path: string;
  /** The values of the route's placeholders. */
  params: Record<string, string>;
  query: URLSearchParams;
  form: URLSearchParams;
  headers: NodeJS.Dict<string | string[]>;
  isSignedIn: boolean;
}

export interface SiteAnswer {
  status?: number;
  headers?: Record<string, string>;
  body?: string | Buffer;
}

export type Route = (request: SiteRequest) => SiteAnswer | Promise<SiteAnswer>;

/**
 * The routes of each host, by path: "/login" answers a GET, "POST /login" a sent form, "/files/page:number.html" every such
 * path.
 */
export type Hosts = Record<string, Record<string, Route>>;

export type Trouble = {
  /** As in the routes. Absent: the whole site. */
  path?: string;
  /** How many requests it meets. Absent: all. */
  times?: number;
} & (
  | { kind: 'hang' | 'drop' | 'nonsense' }
  /** Asks whether the visitor is human, until somebody has answered. */
  | { kind: 'botCheck' }
  /** The right answer, but `ms` later. */
  | { kind: 'late'; ms: number }
  | { kind: 'status'; status: number }
);

export interface Site {
  /** Whose account it shows. A test lets time pass by putting in the same contributor with a later `now`. */
  contributor: Contributor;
  /** A test can put other routes in place. */
  hosts: Hosts;
  /** The only details that the site accepts. */
  account: { username: string; password: string };
  /** What the site asks of the user besides the details. */
  asksFor: 'nothing' | 'challenge' | 'code';
  trouble: Trouble | ((request: SiteRequest) => Trouble | null) | null;
  /** Called before each answer: a test can let something happen between two pages. */
  onRequest: (request: SiteRequest) => void;
  /** Called when a request gets no answer. */
  onHang: (request: SiteRequest) => void;
  /** Whoever signed in to an earlier run of the site is still signed in, and so is the first who comes at all. */
  knowsVisitors: boolean;
  /** It shows more than its visitors can rely on. Otherwise its pages are the barest ones that still say everything. */
  isGenerous: boolean;
  /** How much faster than on real sites the content of its pages arrives: as fast as the test's pauses pass. */
  speed: number;
  /** All that the site was asked, oldest first. */
  requests: SiteRequest[];
  expireSessions(): void;

  /** The origin of one of its hosts. */
  getOrigin(host: string): string;
  /** The cookie of a new signed-in session. */
  openSession(): Record<string, string>;
  accepts(username: string | null, password: string | null): boolean;
  /** Answers sent details: the page again when they are wrong, else `target`, signed in. */
  signIn(username: string | null, password: string | null, form: string, target: string): SiteAnswer;
}

/** Sends visitors without a session to the sign-in page. */
export function forMembers(signInPage: string, route: Route): Route {
  return request => (request.isSignedIn ? route(request) : redirect(signInPage));
}

export function redirect(address: string, headers: Record<string, string> = {}): SiteAnswer {
  return { status: 302, headers: { location: address, ...headers } };
}

export function page(title: string, content = ''): SiteAnswer {
  return {
    headers: { 'content-type': 'text/html; charset=utf-8' },
    body: `<!doctype html><html lang="en"><title>${title}</title><body><h1>${title}</h1>${content}</body></html>`,
  };
}

/** A page on the way to another one. */
export function leadOn({ speed }: Pick<Site, 'speed'>, address: string): SiteAnswer {
  return page('One moment', `<script>setTimeout(() => location.replace('${address}'), ${400 / speed});</script>`);
}

/** One page of a long list, with what sites tell about it. */
export function takePage<Item>(items: Item[], page: number, size: number) {
  return {
    items: items.slice((page - 1) * size, page * size),
    page,
    pages: Math.ceil(items.length / size),
    total: items.length,
  };
}

/**
 * Of several signs that all say the same, a bare page shows one: on each day another one, so that nobody relies on a single one,
 * and on the same day the same, as to load the page again is no help.
 */
export function showOne<Sign>({ isGenerous, contributor }: Site, signs: Sign[]): Sign[] {
  return isGenerous ? signs : [signs[Math.floor(contributor.now / DAY_MS) % signs.length]!];
}

/** What a bare page does without. */
export function more({ isGenerous }: Site, content: string): string {
  return isGenerous ? content : '';
}

/**
 * A page of a long list. What comes behind the last one is anybody's guess: that one again, under its own number, an empty one, or
 * an error. A site that always does the same there needs none of this.
 */
export function showPage(site: Site, number: number, pages: number, show: (number: number) => SiteAnswer): SiteAnswer {
  const last = Math.max(1, pages);
  if (number <= last) return show(number);
  const [answer] = showOne(site, [() => show(last), () => show(number), () => ({ ...page('Not found'), status: 404 })]);
  return answer!();
}

/** What a script adds to a page when it has loaded, or some time later. Where the page is only requested, it is missing. */
export function draw({ speed }: Site, content: string, ms = 0): string {
  return `<template>${content}</template><script>{
    const { previousElementSibling: template } = document.currentScript;
    setTimeout(() => template.replaceWith(template.content), ${ms / speed});
  }</script>`;
}

/** For pages that ask their site for what they are to show. */
export const LATE_ANSWERS: Record<string, Route> = {
  '/late/:ms': async ({ params }) => sleep(Number(params.ms), json(null)),
};

/** As `draw`, but the page asks the site for it, and shows `before` until the answer comes. */
export function drawAnswer({ speed }: Site, before: string, content: string, ms: number): string {
  return `<div>${before}</div><template>${content}</template><script>{
    const { previousElementSibling: template } = document.currentScript;
    fetch('/late/${ms / speed}?' + Math.random())
      .then(({ ok }) => { if (ok) template.previousElementSibling.replaceWith(template.content); });
  }</script>`;
}

/** As `drawAnswer`, but an older page of the site brings it, in a frame. */
export function drawFromFrame({ speed }: Site, before: string, content: string, ms: number): string {
  return `<div>${before}</div><template>${content}</template><script>{
    const { previousElementSibling: template } = document.currentScript;
    const frame = Object.assign(document.createElement('iframe'), { src: '/late/${ms / speed}', hidden: true });
    frame.onload = () => template.previousElementSibling.replaceWith(template.content);
    addEventListener('load', () => document.body.append(frame));
  }</script>`;
}

/** For figures that count up when somebody sees them, far down on a page. */
export function drawWhenSeen(before: string, content: string): string {
  return `<p style="height: 1500px"></p><div>${before}</div><template>${content}</template><script>{
    const { previousElementSibling: template } = document.currentScript;
    new IntersectionObserver(([{ isIntersecting }]) => {
      if (isIntersecting) template.previousElementSibling.replaceWith(template.content);
    }).observe(template.previousElementSibling);
  }</script>`;
}

/** A list that draws only so many of its rows, those in view, as long ones do. */
export function drawInView(rows: string[], count: number): string {
  return `<div style="height: ${(count - 1) * 100}px; overflow: auto"><div style="height: ${rows.length * 100}px"></div></div><script>{
    const { previousElementSibling: box } = document.currentScript;
    const rows = ${JSON.stringify(rows.map(row => `<div style="height: 100px; overflow: hidden">${row}</div>`))};
    (box.onscroll = () => {
      const first = Math.floor(box.scrollTop / 100);
      box.firstChild.innerHTML = '<p style="margin: 0; height: ' + first * 100 + 'px"></p>' + rows.slice(first, first + ${count}).join('');
    })();
  }</script>`;
}

export function json(data: unknown): SiteAnswer {
  return { headers: { 'content-type': 'application/json' }, body: JSON.stringify(data) };
}

export const WRONG_DETAILS = '<p role="alert">Incorrect user name or password.</p>';
export const CHALLENGE = '<iframe src="/captcha-delivery/puzzle" width="300" height="200"></iframe>';
/** Ordinary sign-in pages hold one out of sight, until it is needed, and show only its badge. */
export const UNSEEN_CHALLENGE = `<div class="g-recaptcha" style="visibility: hidden">${CHALLENGE}</div>
  <div class="g-recaptcha"><div class="grecaptcha-badge"><iframe src="/recaptcha/bframe" width="256" height="40"></iframe></div></div>`;
/**
 * The form with what else ordinary sign-in pages hold: a search, a folded form for new members, fields that are transparent until somebody
 * types there, and a script that comes late and lets a button work when something was typed.
 */
export function showSignIn({ speed }: Site, form: string): string {
  return `<form action="/search"><input type="text" name="words"><button>Search</button></form>
    <form action="/join" method="post" style="height: 0; overflow: hidden"><input type="email"><input type="password"><button>Join</button></form>
    <style>input:not(:focus) { opacity: 0; }</style>
    <script>
      const listen = () => {
        oninput = ({ target }) => setTimeout(() => { target.form.lastElementChild.disabled = false; }, ${100 / speed});
      };
      onload = () => setTimeout(listen, ${500 / speed});
    </script>${form}`;
}
export const CODE_FORM = '<p>We sent you a verification code.</p><input name="digits" inputmode="numeric">';

export const BOT_CHECK_ANSWER = '/bot-check/answer';

/**
 * Its words tell the question from other pages, or its status does. It can stand beside the empty frame of a page. A click is no
 * answer: the button wants to be held.
 */
export function createBotCheck(site: Site): SiteAnswer {
  const question = `<main class="account-content"><ul class="dashboard-stats"></ul></main><button>Press &amp; Hold</button><script>{
    const button = document.querySelector('button');
    let holding;
    button.onpointerdown = () => {
      holding = setTimeout(async () => {
        await fetch('${BOT_CHECK_ANSWER}', { method: 'POST' });
        location.reload();
      }, ${1500 / site.speed});
    };
    button.onpointerup = () => clearTimeout(holding);
  }</script>`;
  const [answer] = showOne<SiteAnswer>(site, [
    page('Just a moment', question), { status: 403, ...page('Just a moment', draw(site, question, 600)) },
  ]);
  return answer!;
}
