/*
 * Draws how the portfolio's files are spread over the agencies: a total, a bar chart of how many
 * agencies files are at, and a card for each agency. The cards measure exclusive and shared files
 * against the same total, so their meters can be compared with one another. The texts that explain
 * the figures are attached as tips by one helper, which hands its element back so that calls can
 * be nested.
 */
import type { AgencyId } from '../../../../shared/agencies.ts';
import type { OverlapAgency, PortfolioOverlap } from '../../../../shared/portfolio.ts';
import { createMeter } from '../../charts/lengths.ts';
import { showLines } from '../../controls/lines.ts';
import { createElement, createSwatch, findElement } from '../../elements.ts';
import { getAgencyName } from '../../texts/agencyNames.ts';
import { writeCount } from '../../texts/plurals.ts';
import { number, tr } from './texts.ts';

/**
 * The order of the entries is the order of the bars, and their keys are the fields read from the
 * coverage.
 */
const COVERAGE = { one: 'oneAgency', two: 'twoAgencies', three: 'threeAgencies', four: 'fourAgencies' } as const;
const LEAST_HEIGHT = 4;

/** How many agencies the files are at, and what of them each agency has. */
export function renderOverlap({ matchableUniqueAssets, coverage, agencies }: PortfolioOverlap): void {
  findElement('portfolio-unique').textContent = number(matchableUniqueAssets);
  addHelp(findElement('portfolio-unique-card'), tr('uniqueHelp'));
  showLines(findElement('portfolio-coverage'), createCoverage(coverage));
  // Replaces the cards of an earlier draw, so drawing again leaves no doubles.
  findElement('portfolio-sharing').replaceChildren(...agencies.map(agency => createSharing(agency, matchableUniqueAssets)));
}

function createCoverage(coverage: PortfolioOverlap['coverage']): HTMLElement[] {
  // The largest group fills the height. At least 1, so that a portfolio without files divides by 1
  // and not by zero.
  const scale = Math.max(1, ...Object.values(coverage));
  return Object.entries(COVERAGE).map(([place, key]) => {
    const files = coverage[place as keyof typeof COVERAGE] ?? 0;
    const bar = createElement('i');
    // The least height keeps a few files in sight beside thousands; none are no bar.
    bar.hidden = files === 0;
    // With a largest group of 2000, 500 files give 25%, while 30 files would give 1.5% and are
    // raised to 4%.
    bar.style.height = `${Math.max(LEAST_HEIGHT, (files / scale) * 100)}%`;
    // The last group's tip says "four or more", where its label keeps the shorter text.
    return addHelp(
      createElement('li', {}, createElement('span', { className: 'coverage-track' }, bar),
        createElement('strong', {}, number(files)), ' ', createElement('span', {}, tr(key))),
      writeCount('portfolio.coverageHelp', files, { agencies: tr(place === 'four' ? 'fourOrMoreAgencies' : key) }));
  });
}

/** A bar's full width is all files: what is free of it is missing at the agency. */
function createSharing(agency: OverlapAgency, allFiles: number): HTMLElement {
  const { id, name, exclusive, shared } = agency;
  const figures = createElement('dl');
  showLines(figures, [
    createFigure('', tr('exclusive'), exclusive, tr('exclusiveHelp', { agency: name })),
    createFigure('is-shared', tr('shared'), shared, tr('sharedHelp', { agency: name })),
  ]);
  // In percent of all files; the lower limit of 1 makes this 0 instead of NaN when there are none.
  // Of 200 files, 50 exclusive and 90 shared give 25 and, for the pale share, 70: that one counts
  // both together, and 30 stay free.
  const share = (files: number) => (files / Math.max(allFiles, 1)) * 100;
  const card = createElement('article', {},
    createElement('header', {}, createElement('h3', {}, name), ...createWarning(agency)),
    createMeter(share(exclusive), { paleShare: share(exclusive + shared) }),
    figures,
    createPartners(agency));
  card.dataset.agency = id;
  return card;
}

function createFigure(look: string, label: string, files: number, help: string): HTMLElement {
  return addHelp(createElement('div', {},
    createElement('dt', {}, createSwatch(look), label),
    createElement('dd', {}, number(files))), help);
}

/** Getty Images' own count can include items that none of its lists shows. */
function createWarning({ id, missingFromDatabase: missing }: OverlapAgency): HTMLElement[] {
  // An empty list spreads into the card's header as nothing, so other agencies, and a count of
  // zero, need no case there.
  if (id !== 'getty' || !missing) return [];
  const text = writeCount('portfolio.gettyWarning', missing, { missing: number(missing) });
  // The tab index lets the keyboard reach the paragraph, which takes no focus by itself.
  const warning = addHelp(createElement('p', { className: 'is-warning', tabIndex: 0 }, `⚠ ${text}`), text);
  warning.ariaLabel = text;
  return [warning];
}

function createPartners({ name, partners }: OverlapAgency): HTMLElement {
  const list = createElement('ul', { className: 'partners' });
  // Largest first; partners with equal counts keep the order in which they came.
  const bySize = (Object.entries(partners) as [AgencyId, number][]).sort(([, one], [, other]) => other - one);
  // Without partners one line says so, in place of an empty list.
  if (bySize.length === 0) {
    list.append(createElement('li', {}, tr('noKnownCrossover')));
    return list;
  }
  showLines(list, bySize.map(([id, files]) => {
    const partner = getAgencyName(id);
    return addHelp(
      createElement('li', {}, createElement('small', {}, `${tr('sharedWith')} `), createElement('span', {}, partner),
        createElement('i', {}, ' · '), createElement('b', {}, number(files))),
      writeCount('portfolio.sharedWithHelp', files, { agency: name, partner }));
  }));
  return list;
}

function addHelp<Kind extends HTMLElement>(element: Kind, text: string): Kind {
  element.dataset.tip = text;
  return element;
}
