import { getLatestUpdate } from '../../../../shared/agencyDatabase.ts';
import { findElement } from '../../elements.ts';
import { showText, t } from '../../shell/translations.ts';
import { formatDate, getPageLocale, NO_VALUE } from '../../texts/formats.ts';
import { getConnectedAgencies } from './state.ts';

const HERO_SLOGANS = [
  ['dashboard.hero.titleLine1', 'dashboard.hero.titleLine2'],
  ...Array.from({ length: 24 }, (_, index) => [`dashboard.hero.slogan${index + 2}Line1`, `dashboard.hero.slogan${index + 2}Line2`]),
] as [string, string][];

const ROTATION_MS = 60_000;
const FADE_MS = 220;

let sloganIndex = Math.floor(Math.random() * HERO_SLOGANS.length);

export function startHeroSloganRotation(): void {
  renderHeroSlogan();
  // Fitting the slogan changes the observed size again. Done in the next frame, it can't call itself within one.
  new ResizeObserver(() => requestAnimationFrame(fitHeroSlogan)).observe(findSlogan().parentElement!);
  void document.fonts.ready.then(fitHeroSlogan);
  setInterval(() => {
    sloganIndex = (sloganIndex + 1) % HERO_SLOGANS.length;
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return renderHeroSlogan();
    findSlogan().classList.add('is-changing');
    setTimeout(renderHeroSlogan, FADE_MS);
  }, ROTATION_MS);
}

export function renderHero(): void {
  renderHeroSlogan();
  renderDate();
  renderConnected();
  renderLastUpdate();
}

export function renderDate(): void {
  const now = new Date();
  const date = findElement<HTMLTimeElement>('dashboard-date');
  date.dateTime = now.toISOString();
  date.textContent = now.toLocaleDateString(getPageLocale(), {
    weekday: 'short', day: 'numeric', month: 'short', year: 'numeric',
  });
}

/** The part of its base size, in steps of 5 per cent, at which the widest slogan fits in. */
export function chooseSloganScale(width: number, widestSlogan: number): number {
  const needed = Math.min((width * 0.96) / widestSlogan, 1);
  return Math.max(Math.floor(needed * 20) * 5, 35) / 100;
}

function renderHeroSlogan(): void {
  const slogan = findSlogan();
  HERO_SLOGANS[sloganIndex]!.forEach((key, index) => {
    showText(slogan.children[index] as HTMLElement, key);
  });
  slogan.classList.remove('is-changing');
  fitHeroSlogan();
}

/** One size for all slogans of the language, or the heading would jump with every change. */
function fitHeroSlogan(): void {
  const slogan = findSlogan();
  slogan.style.removeProperty('--slogan-scale');
  const measure = document.createElement('canvas').getContext('2d');
  if (!slogan.clientWidth || !measure) return;
  const { fontWeight, fontSize, fontFamily } = getComputedStyle(slogan);
  measure.font = `${fontWeight} ${fontSize} ${fontFamily}`;
  const widths = HERO_SLOGANS.map(keys => measure.measureText(keys.map(key => t(key)).join(' ')).width);
  slogan.style.setProperty('--slogan-scale', String(chooseSloganScale(slogan.clientWidth, Math.max(...widths))));
}

function renderConnected(): void {
  const count = getConnectedAgencies().length;
  const label = t(`dashboard.hero.${count === 1 ? 'agencyConnected' : 'agenciesConnected'}`);
  findElement('dashboard-connected').textContent = `${count} ${label}`;
}

function renderLastUpdate(): void {
  const latest = getLatestUpdate(getConnectedAgencies());
  const element = findElement<HTMLTimeElement>('dashboard-last-updated');
  if (latest !== null) {
    element.dateTime = new Date(latest).toISOString();
    element.textContent = describeUpdate(new Date(latest));
  } else {
    element.removeAttribute('datetime');
    element.textContent = NO_VALUE;
  }
}

function describeUpdate(time: Date): string {
  if (time.toDateString() !== new Date().toDateString()) {
    return formatDate(time.toISOString(), 'dateTime');
  }
  return `${t('dashboard.hero.todayAt')} ${time.toLocaleTimeString(getPageLocale(), { hour: '2-digit', minute: '2-digit' })}`;
}

function findSlogan(): HTMLElement {
  return findElement('dashboard-slogan');
}
