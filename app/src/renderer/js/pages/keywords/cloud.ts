/*
 * Shows keywords as a cloud of buttons, sized by their weight, and passes on the one that is
 * clicked. renderCloud makes the buttons, then placeWords measures them and has packCloud find
 * their positions, which happens again when the area changes its size. Looks, colours and places
 * are matched to the buttons by index, so their order in the page must stay that of the items.
 */
import type { KeywordCloudItem } from '../../../../shared/keywords.ts';
import { watchSize } from '../../charts/size.ts';
import { createEmptyState } from '../../controls/emptyState.ts';
import { createFirstStep } from '../../controls/firstStep.ts';
import { moveFocus } from '../../controls/rovingKeys.ts';
import { explain } from '../../controls/tips.ts';
import { createElement, findElement } from '../../elements.ts';
import { readThemeColour } from '../../exports/colours.ts';
import { formatMoney, formatNumber } from '../../texts/formats.ts';
import { drawNews } from '../drawNews.ts';
import { tr } from './texts.ts';
import { chooseColour, chooseLooks, packCloud, type Rgb } from './wordLayout.ts';

export function bindCloud(onChoose: (keyword: string) => void): void {
  const area = findElement('keyword-cloud');
  area.addEventListener('click', ({ target }) => {
    // Only direct children are words: a button inside the empty state chooses no keyword.
    const word = (target as Element).closest('#keyword-cloud > button');
    if (word) onChoose(word.textContent);
  });
  // Seventy stops for the Tab key would stand between the user and the page.
  area.addEventListener('keydown', event => {
    const word = moveFocus(event, area.querySelectorAll<HTMLElement>('.is-placed'));
    // One word at a time can be reached by Tab, and it is the one that the arrow keys came to
    // last.
    if (word) findWords().forEach(other => { other.tabIndex = other === word ? 0 : -1; });
  });
  watchSize(area, placeWords);
}

/** The same words keep their places, whatever else of the page changes. */
export function renderCloud(cloud: readonly KeywordCloudItem[]): void {
  const looks = chooseLooks(cloud.map(({ weight }) => weight));
  drawNews('keyword-cloud', cloud, () => {
    const words = cloud.map((item, index) => {
      const { size, isUpright } = looks[index]!;
      const word = createElement('button', { type: 'button', className: isUpright ? 'is-upright' : '' }, item.keyword);
      word.style.fontSize = `${size}px`;
      explain(word, () => describe(item));
      return word;
    });
    findElement('keyword-cloud').replaceChildren(
      ...(words.length > 0 ? words : [createEmptyState(tr('noCloudData'), '', ...createFirstStep())]));
    placeWords();
  });
  // Outside drawNews, since the colours depend on the theme's background, which can change while
  // the words stay the same.
  const ground = readGround();
  findWords().forEach((word, index) => { word.style.color = chooseColour(index, looks[index]!.ratio, ground); });
}

function describe({ keyword, sales, earnings, soldAssets }: KeywordCloudItem) {
  return {
    title: keyword,
    lines: [
      { label: tr('sales'), value: formatNumber(sales) },
      { label: tr('earnings'), value: formatMoney(earnings) },
      { label: tr('soldAssets'), value: formatNumber(soldAssets) },
    ],
  };
}

/** A hidden page has no sizes: its words get their places when it is shown. */
function placeWords(): void {
  const { clientWidth: width, clientHeight: height } = findElement('keyword-cloud');
  if (width === 0) return;
  const words = findWords();
  const places = packCloud(words.map(word => word.getBoundingClientRect()), { width, height });
  // A word without a place has null. The first placed one becomes the stop for the Tab key again
  // after every placing; if none has a place, there is no stop.
  const firstPlaced = places.findIndex(place => place !== null);
  words.forEach((word, index) => {
    const place = places[index];
    word.classList.toggle('is-placed', Boolean(place));
    word.tabIndex = index === firstPlaced ? 0 : -1;
    if (!place) return;
    word.style.left = `${place.x}px`;
    word.style.top = `${place.y}px`;
  });
}

function findWords(): HTMLElement[] {
  return [...findElement('keyword-cloud').querySelectorAll<HTMLElement>(':scope > button')];
}

function readGround(): Rgb {
  // Needs a # and six hexadecimal digits: #1a2b3c gives 26, 43 and 60, each then divided by 255 to
  // lie between 0 and 1.
  const colour = Number.parseInt(readThemeColour('--bg-main').slice(1), 16);
  return [colour >> 16, (colour >> 8) & 255, colour & 255].map(part => part / 255) as unknown as Rgb;
}
