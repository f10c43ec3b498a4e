import type { DesktopWidgetSettings, WidgetTexts } from '../../shared/application.ts';
import type { DashboardData } from '../../shared/dashboard.ts';
import { createElement, findElement } from './elements.ts';
import { DEFAULT_THEME, isThemeName, showTheme } from './shell/appearance.ts';
import { type AgencyRow, PERIODS, describeAge, describeFigures } from './widget/card.ts';
import { moveWindowWith } from './widget/moveWindow.ts';

const ROTATION_DELAY = 2 * 60_000;
const FADE_MS = 180;

let texts: WidgetTexts | null = null;
let data: DashboardData | null = null;
let periodIndex = 0;
let isChanging = false;
let isOnDesktop = true;
let latestRequest = 0;
let rotationTimer: number | undefined;

const { api } = window;

moveWindowWith(getElement('header'));
getElement('previous').addEventListener('click', () => selectPeriod(periodIndex - 1));
getElement('next').addEventListener('click', () => selectPeriod(periodIndex + 1));

// Subscribed before the first values are asked for, so that no change falls between the two.
api.onDesktopWidgetThemeChanged(applyTheme);
api.getDesktopWidgetTheme().then(applyTheme, () => applyTheme(DEFAULT_THEME));
api.onDesktopWidgetTranslationsChanged(applyTexts);
api.getDesktopWidgetTranslations().then(applyTexts).catch(error => {
  console.error('[desktop-widget] Could not load translations:', error);
});
api.onDesktopWidgetDataChanged(() => void loadData());

// The page of a hidden window goes on as if it were visible, so the main process has to say that it is not.
document.addEventListener('visibilitychange', scheduleRotation);
api.onDesktopWidgetVisibilityChanged(applySettings);
api.getDesktopWidgetSettings().then(applySettings).catch(error => {
  console.error('[desktop-widget] Could not load settings:', error);
});
void loadData().then(scheduleRotation);

function applyTheme(theme: string): void {
  showTheme(isThemeName(theme) ? theme : DEFAULT_THEME);
}

function applyTexts(received: WidgetTexts): void {
  texts = received;
  document.documentElement.lang = received.language;
  draw();
}

function applySettings({ visible }: DesktopWidgetSettings): void {
  isOnDesktop = visible;
  scheduleRotation();
}

async function loadData(): Promise<void> {
  const request = ++latestRequest;
  try {
    const received = await api.getDesktopWidgetData();
    if (request !== latestRequest) return;
    data = received;
    draw();
  } catch (error) {
    console.error('[desktop-widget] Could not load data:', error);
  }
}

async function selectPeriod(index: number): Promise<void> {
  if (isChanging) return;
  isChanging = true;
  const summary = getElement('summary');
  summary.classList.add('is-changing');
  await new Promise(resolve => setTimeout(resolve, FADE_MS));
  periodIndex = (index + PERIODS.length) % PERIODS.length;
  await loadData();
  summary.classList.remove('is-changing');
  isChanging = false;
  scheduleRotation();
}

/** Each change of the period and each return to the desktop starts the time anew. */
function scheduleRotation(): void {
  clearTimeout(rotationTimer);
  if (!isOnDesktop || document.visibilityState !== 'visible') return;
  rotationTimer = window.setTimeout(() => void selectPeriod(periodIndex + 1), ROTATION_DELAY);
}

function draw(): void {
  if (!texts) return;
  const { strings } = texts;
  const period = PERIODS[periodIndex]!;
  write('title', strings[period.title]);
  write('period', strings[period.header]);
  write('agency', strings.agency);
  write('earnings', strings.earnings);
  write('agency-downloads', strings.downloads);
  write('scope', strings.allAgencies);
  label('previous', strings.previousPeriod);
  label('next', strings.nextPeriod);
  label('table', strings.summaryLabel);

  if (!data) return;
  const { total, downloads, rows } = describeFigures(data, texts, period);
  write('total', total);
  write('downloads', downloads);
  write('updated', describeAge(data, texts));
  getElement('rows').replaceChildren(...rows.map(createRow));
  findElement('widget').classList.remove('is-empty');
}

function createRow({ colorKey, name, earnings, downloads }: AgencyRow): HTMLElement {
  const agency = createElement('th', { scope: 'row' }, name);
  agency.dataset.agency = colorKey;
  return createElement('tr', {}, agency, createElement('td', {}, earnings), createElement('td', {}, downloads));
}

function write(name: string, text = ''): void {
  getElement(name).textContent = text;
}

function label(name: string, text = ''): void {
  getElement(name).setAttribute('aria-label', text);
}

function getElement(name: string): HTMLElement {
  return findElement(`widget-${name}`);
}
