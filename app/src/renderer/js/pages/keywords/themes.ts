/*
 * Shows how the portfolio spreads over themes: a score ring, bars for the shares, and a list whose
 * selected theme is explained with keywords and example pictures. Reading the stored result and
 * calculating a new one run through the same part, and `isCalculating` decides which of the two a
 * refresh does. Success and failure both end in `renderThemes`, which looks at the flags to choose
 * between the result and the empty state. The selected theme and the opened explorer are kept
 * here, so they survive a redraw.
 */
import type { KeywordTheme, KeywordThemeState, ThemeDiversificationResult } from '../../../../shared/keywordThemes.ts';
import { createBar } from '../../charts/lengths.ts';
import { createFact } from '../../controls/facts.ts';
import { createElement, createSvgElement, createSwatch, findElement, setDisabled } from '../../elements.ts';
import { showText } from '../../shell/translations.ts';
import { formatDate, formatMoney, formatNumber, formatPercent } from '../../texts/formats.ts';
import { definePart } from '../definePage.ts';
import { tr } from './texts.ts';

const SHOWN_BARS = 5;
/**
 * From the eighth theme on the colours begin again.
 */
const COLOURS = 7;
const RADIUS = 50;

/**
 * Must be set before the refresh that is to calculate, and `calculate` takes it back when it ends,
 * so that later refreshes only read.
 */
let isCalculating = false;
/** Whether the last calculation brought no result. */
let hasFailed = false;
/**
 * The position in the list of themes, not the id of a theme.
 */
let selectedTheme = 0;
let detectedThemesExpanded = false;

const themes = definePart<KeywordThemeState>({
  name: 'keywords',
  area: 'keyword-theme-calculate',
  // A refresh while `isCalculating` is set would start another calculation. That is why the button
  // is disabled meanwhile and a change of page refreshes nothing.
  load: () => (isCalculating ? calculate() : window.api.getKeywordThemes()),
  draw: renderThemes,
  showFailure: renderThemes,
});

/** Shows the last result. Another one is calculated only when the user asks for it. */
export function bindThemes(): void {
  void themes.refresh();
  window.addEventListener('app:page-changed', ({ detail }) => {
    // Without data the last result could not be read.
    if (detail.page === 'keywords' && !themes.getData() && !isCalculating) void themes.refresh();
  });
  findElement('keyword-theme-calculate').addEventListener('click', calculateThemes);
  findElement('keyword-theme-explorer-toggle').addEventListener('click', () => {
    detectedThemesExpanded = !detectedThemesExpanded;
    themes.redraw();
  });
  // One listener on the list serves all its buttons, since these are replaced with each drawing.
  findElement('keyword-theme-list').addEventListener('click', ({ target }) => {
    const button = (target as Element).closest('button');
    if (!button) return;
    selectedTheme = Number(button.value);
    // Draws the detail alone. The list keeps its buttons, and with them the keyboard's place.
    renderThemeDetail(getResult()!.themes);
  });
}

function calculateThemes(): void {
  isCalculating = true;
  // Disables the button at once, before the answer is there, so a second press cannot calculate
  // again.
  renderButton();
  void themes.refresh();
}

/** Calculates once for each press of the button. Later reads only fetch the stored result. */
async function calculate(): Promise<KeywordThemeState> {
  try {
    const state = await window.api.calculateKeywordThemes();
    // Cleared by a successful calculation only. Reading the stored result again does not end the
    // failed state.
    hasFailed = false;
    // The old position could mean quite another theme in the new result, so the selection returns
    // to the first one.
    selectedTheme = 0;
    detectedThemesExpanded = true;
    return state;
  } catch (error) {
    hasFailed = true;
    // Takes the first two translated texts of the empty state as title and help, in this order.
    // Showing them by key replaces the usual invitation with the failure.
    const [title, help] = findElement('keyword-theme-empty').querySelectorAll<HTMLElement>('[data-i18n]');
    showText(title!, 'keywords.themeAnalysisFailed');
    showText(help!, 'keywords.themeTryAgain');
    // Passed on so that the part takes the failure path, which draws the empty state with the
    // texts set above.
    throw error;
  } finally {
    // Runs before the part hears of success or failure, so `renderButton` already finds the button
    // free again.
    isCalculating = false;
  }
}

function renderButton(): void {
  const button = findElement<HTMLButtonElement>('keyword-theme-calculate');
  setDisabled(button, isCalculating);
  // Three labels: while calculating, with a result to replace, and without one. After a failure
  // `getResult` gives null, so the button offers a first calculation again.
  showText(button, `keywords.${isCalculating ? 'calculating' : getResult() ? 'recalculate' : 'calculate'}`);
}

/** The result to show: after a failure none, although the last one is still stored. */
function getResult(): ThemeDiversificationResult | null {
  return hasFailed ? null : themes.getData()?.result ?? null;
}

function renderThemes(): void {
  renderButton();
  const state = themes.getData();
  const result = getResult();
  // The empty state and the result exclude each other. The button above is drawn in either case.
  findElement('keyword-theme-empty').hidden = result !== null;
  findElement('keyword-theme-result').hidden = result === null;
  findElement('keyword-theme-stale').hidden = !result || !state!.stale;
  if (!result || state?.status !== 'ready') return;

  findElement('keyword-theme-score').replaceChildren(createRing(result.score), createElement('dl', { className: 'pairs' },
    createFact({ label: tr('effectiveThemes'), value: [formatNumber(result.effectiveThemes, 1)] }),
    createFact({ label: tr('meaningfulThemes'), value: [formatNumber(result.meaningfulThemes)] }),
    createFact({ label: tr('assetsClassified'), value: [formatPercent(result.coverage, 1)] })));
  // Bars and list buttons both take their colour from the position, so a theme among the first
  // five looks the same in both.
  findElement('keyword-theme-bars').replaceChildren(...themeBars(result).map(([label, share], place) => (
    createBar({ label, amount: formatPercent(share, 1), share, colour: getColour(place) }))));
  findElement('keyword-theme-updated').textContent = `${tr('calculated')} ${formatDate(state.calculatedAt, 'dateTime')}`;
  findElement('keyword-theme-list').replaceChildren(...(result.themes.length === 0
    ? [createEmptyText()] : result.themes.map(createThemeButton)));

  const toggle = findElement('keyword-theme-explorer-toggle');
  toggle.textContent = tr(detectedThemesExpanded ? 'hideExamples' : 'showExamples');
  toggle.ariaExpanded = String(detectedThemesExpanded);
  findElement('keyword-theme-explorer').hidden = !detectedThemesExpanded;
  // The detail fetches example pictures, so it is drawn only while the explorer is open. It comes
  // after the list, whose buttons it marks.
  if (detectedThemesExpanded) renderThemeDetail(result.themes);
}

function createRing(score: number): HTMLElement {
  // With a path length of 100 the dashes count in percent, whatever the radius: a score of 37
  // draws 37 of 100.
  const circle = { cx: 60, cy: 60, r: RADIUS, pathLength: 100 };
  // Keeps the arc within the ring. The text inside shows the score as it came.
  const share = Math.min(Math.max(score, 0), 100);
  return createElement('div', { className: 'theme-ring' },
    createSvgElement('svg', { viewBox: '0 0 120 120', 'aria-hidden': 'true' },
      createSvgElement('circle', circle),
      createSvgElement('circle', {
        ...circle, class: 'theme-ring-value', transform: 'rotate(-90 60 60)', 'stroke-dasharray': `${share} 100`,
      })),
    createElement('p', {},
      createElement('strong', {}, formatPercent(score, 0)), createElement('span', {}, tr('diversification'))));
}

/** The largest themes by name, and the rest of the portfolio in two lines. */
function themeBars({ themes: all, unclassifiedAssets, totalAssets }: ThemeDiversificationResult): [string, number][] {
  // Takes the themes in the order given. With shares of 20, 15, 12, 8, 6, 3 and 1, the first five
  // get a bar of their own and the others add up to 4.
  const others = all.slice(SHOWN_BARS).reduce((sum, { share }) => sum + share, 0);
  return [
    ...all.slice(0, SHOWN_BARS).map(({ name, share }): [string, number] => [name, share]),
    ...(others > 0.05 ? [[tr('otherThemes'), others] satisfies [string, number]] : []),
    ...(unclassifiedAssets === 0 ? []
      : [[tr('unclassified'), (unclassifiedAssets / (totalAssets || 1)) * 100] satisfies [string, number]]),
  ];
}

function createThemeButton({ name, assets, share, earnings }: KeywordTheme, place: number): HTMLElement {
  return createElement('button', {
    type: 'button', className: getColour(place), value: String(place), ariaPressed: String(place === selectedTheme),
  },
  createSwatch(), createElement('strong', {}, name),
  createElement('b', {}, formatPercent(share, 1)),
  createElement('small', {}, `${formatNumber(assets)} ${tr('uniqueAssetsLower')}`),
  createElement('small', {}, `≈ ${formatMoney(earnings)}`));
}

function renderThemeDetail(all: readonly KeywordTheme[]): void {
  const detail = findElement('keyword-theme-detail');
  // A new result can be shorter: position 8 becomes 2 when 3 themes are left. Without any theme it
  // becomes 0, which finds nothing and leads to the empty text.
  selectedTheme = Math.max(Math.min(selectedTheme, all.length - 1), 0);
  const theme = all[selectedTheme];
  if (!theme) {
    detail.replaceChildren(createEmptyText());
    return;
  }
  const examples = createElement('div', { className: 'theme-examples thumb' });
  detail.replaceChildren(
    createElement('h3', { className: getColour(selectedTheme) }, createSwatch(), theme.name),
    createElement('dl', { className: 'facts' }, ...[
      [tr('portfolioShare'), formatPercent(theme.share, 1)],
      [tr('uniqueAssets'), formatNumber(theme.assets)],
      [tr('agencies'), formatNumber(theme.agencies)],
      [tr('approximateEarnings'), `≈ ${formatMoney(theme.earnings)}`],
    ].map(([label, value]) => createFact({ label: label!, value: [value!] }))),
    createElement('h4', {}, tr('definingKeywords')),
    createElement('div', { className: 'chips' },
      ...theme.keywords.map(keyword => createElement('span', { className: 'badge' }, keyword))),
    createElement('p', { className: 'field-help' }, `${tr('themeConfidence')}: ${formatPercent(theme.confidence, 0)}`),
    createElement('h4', {}, tr('exampleAssets')),
    examples);
  // The buttons are marked anew because a click does not redraw them, and because the position may
  // just have been lowered.
  for (const button of findElement('keyword-theme-list').querySelectorAll('button')) {
    button.ariaPressed = String(Number(button.value) === selectedTheme);
  }
  // Not awaited: the texts are there at once and the pictures follow.
  void loadThemeExamples(examples, theme.id);
}

/** Each drawn theme has an area of its own, so that a late answer never shows among another theme's pictures. */
async function loadThemeExamples(area: HTMLElement, themeId: number): Promise<void> {
  area.replaceChildren(createElement('p', { className: 'field-help' }, tr('loadingExamples')));
  // A failure is logged and then treated as an empty list, so the loading text gives way to the
  // one for no examples.
  const examples = await window.api.getKeywordThemeExamples(themeId).catch((error: unknown) => {
    console.error('[keyword-theme-examples] Could not load:', error);
    return [];
  });
  area.replaceChildren(...examples.map(({ thumbnailUrl, title }) => {
    const picture = createElement('img', { loading: 'lazy', alt: title, title: title || tr('exampleAsset') });
    // Bound before the source is set, so no failure goes unheard. A picture that does not load
    // leaves the row instead of showing a broken image.
    picture.addEventListener('error', () => picture.remove(), { once: true });
    picture.src = thumbnailUrl ?? '';
    return picture;
  }));
  if (examples.length === 0) area.append(createElement('p', { className: 'field-help' }, tr('noThemeExamples')));
}

function createEmptyText(): HTMLElement {
  return createElement('p', { className: 'empty-state' }, tr('notAvailable'));
}

function getColour(place: number): string {
  // Place 7 gives `rank-0` again, the colour of the first.
  return `rank-${place % COLOURS}`;
}
