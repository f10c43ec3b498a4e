/*
 * Draws one account per enabled agency, with its figures, its id to copy and its own export, and
 * binds the export of all unique files. Figures come from the portfolio summary, but whether an
 * agency is enabled or needs a login is asked of appActions on each drawing. Both kinds of export
 * run through runExport, which reports to the page's one status line, and share showExportFailure
 * for errors.
 */
import { needsLogin } from '../../../../shared/agencies.ts';
import type { PortfolioAgencySummary } from '../../../../shared/portfolio.ts';
import { createMeter } from '../../charts/lengths.ts';
import { createEmptyState } from '../../controls/emptyState.ts';
import { bindExports } from '../../controls/exportMenus.ts';
import { createAgenciesButton } from '../../controls/firstStep.ts';
import { createElement, createIcon, createSwatch, findElement } from '../../elements.ts';
import { appActions } from '../../shell/agencyActions.ts';
import { translateStatus } from '../../shell/translations.ts';
import { formatDate, formatMoney, NO_VALUE } from '../../texts/formats.ts';
import { drawNews } from '../drawNews.ts';
import { number, setStatus, tr } from './texts.ts';

/**
 * How long the button says that the id was copied, in milliseconds.
 */
const COPIED_MS = 1200;

/** A line for each connected agency. */
export function renderAgencies(agencies: readonly PortfolioAgencySummary[]): void {
  // Enabled is the only test: an agency whose session has ended stays listed and is marked in
  // createAccount.
  const shown = agencies.filter(({ id }) => appActions.getAgencyState(id).enabled);
  findElement('portfolio-export-all').hidden = shown.length === 0;
  // The statuses are no part of the summaries, and createAccount reads them from appActions, so
  // they are handed over beside the list.
  const states = shown.map(({ id }) => appActions.getAgencyState(id).status);
  drawNews('portfolio-agencies', { shown, states }, () => {
    // An unknown total counts as 0 here. With no agencies the result is -Infinity, which nothing
    // uses, as the empty state is drawn instead.
    const largest = Math.max(...shown.map(({ counts }) => counts.total ?? 0));
    const list = findElement('portfolio-agencies');
    list.replaceChildren(...shown.length > 0
      ? shown.map(agency => createAccount(agency, largest))
      : [createEmptyState(tr('noLoggedInAgencies'), '', createAgenciesButton())]);
    // All accounts stand in the same columns: one for each figure.
    list.style.setProperty('--figures', String(list.querySelector('dl')?.childElementCount ?? 1));
  });
}

export function bindUniqueExport(): void {
  const button = findElement<HTMLButtonElement>('portfolio-export-all');
  // The button itself stands for the format, since there is no menu to choose from; its parent is
  // what gets bound.
  button.value = 'csv';
  bindExports(button.parentElement!, () => runExport(
    tr('exportingAllUnique'), () => window.api.exportAllUniquePortfolio(), tr('allUniqueExported')), showExportFailure);
}

function createAccount(agency: PortfolioAgencySummary, largest: number): HTMLElement {
  const { id, name, artistName, lastSync, lifetimeEarnings, lifetimeDownloads, counts } = agency;
  const state = appActions.getAgencyState(id);
  const total = metricValue('portfolioTotal', counts.total, 'is-main');
  // The meter compares accounts with each other: 10 files beside a largest account of 40 fill 25
  // percent. An unknown total shows the text for not applicable and gets no meter.
  if (counts.total !== null) {
    total.lastElementChild!.append(createMeter((counts.total / largest) * 100, { isThin: true }));
  }
  const account = createElement('article', { className: 'account', ariaLabel: name },
    createElement('div', { className: 'account-name' },
      createElement('strong', {}, createSwatch(), name),
      createElement('span', { title: artistName ?? '' }, artistName ?? tr('unknownArtist'))),
    createElement('div', { className: 'account-id' },
      createIdButton(agency), createElement('span', {}, needsLogin(state)
        ? createElement('span', { className: 'status status-logged-out' }, translateStatus(state))
        : `${tr('lastSync')}: ${formatDate(lastSync, 'dateTime')}`)),
    createElement('dl', { className: 'account-figures' },
      metricValue('lifetimeEarnings', lifetimeEarnings, 'is-main', formatMoney),
      metricValue('lifetimeDownloads', lifetimeDownloads),
      total,
      ...(['photos', 'illustrations', 'vectors', 'videos', 'aiPhotos', 'aiVideos'] as const)
        .map(count => metricValue(count, counts[count]))),
    exportControl(agency));
  account.dataset.agency = id;
  return account;
}

/**
 * Only null means not applicable; a value of 0 is a figure and is formatted like any other.
 */
function metricValue(
  label: string, value: number | null, look = '', format: (value: number) => string = number,
): HTMLElement {
  return createElement('div', {},
    createElement('dt', {}, tr(label)),
    value === null
      ? createElement('dd', { className: 'is-none' }, tr('notApplicable'))
      : createElement('dd', { className: look }, format(value)));
}

/** Copies the id. However often it is pressed, it has its own label again soon after the last copy. */
function createIdButton({ contributorId }: PortfolioAgencySummary): HTMLElement {
  const label = createElement('span', {}, `${tr('contributorId')}: ${contributorId ?? NO_VALUE}`);
  // Without an id the button is disabled, which is what lets the click handler take contributorId
  // as present.
  const button = createElement('button', { type: 'button', title: tr('copyAgencyId'), disabled: !contributorId },
    label, createIcon('copy'));
  // Kept from the start: read at a second click, the label could already say that it was copied,
  // and would then stay so.
  const ownText = label.textContent!;
  let timer: number | undefined;
  button.addEventListener('click', async () => {
    try {
      await window.api.copyText(contributorId!);
    } catch {
      setStatus(tr('copyFailed'), 'error');
      return;
    }
    label.textContent = tr('copied');
    // With presses at 0 and 800 ms the label returns at about 2000 ms; the first timer would
    // otherwise reset it at 1200.
    clearTimeout(timer);
    timer = window.setTimeout(() => { label.textContent = ownText; }, COPIED_MS);
  });
  return button;
}

function exportControl({ id, name }: PortfolioAgencySummary): HTMLElement {
  const menu = createElement('div', { className: 'menu', hidden: true },
    createElement('button', { type: 'button', value: 'csv' }, 'CSV'));
  bindExports(menu, () => runExport(
    tr('exportingPortfolio', { agency: name }),
    () => window.api.exportAgencyPortfolio({ agencyId: id, format: 'csv' }),
    tr('portfolioExported', { agency: name })), showExportFailure);
  return createElement('div', { className: 'menu-anchor' },
    createElement('button', { type: 'button', className: 'button button--ghost button--small', ariaExpanded: 'false' },
      tr('exportPortfolio'), ' ', createElement('span', { className: 'caret', ariaHidden: 'true' })),
    menu);
}

/**
 * Catches nothing: a rejected run passes on to the caller, and showExportFailure, bound beside it,
 * replaces the waiting text. A cancelled export clears the line instead of reporting success.
 */
async function runExport(
  preparing: string, run: () => Promise<{ canceled: boolean }>, done: string,
): Promise<void> {
  setStatus(preparing, 'waiting');
  const { canceled } = await run();
  setStatus(canceled ? '' : done);
}

function showExportFailure(): void {
  setStatus(tr('portfolioExportError'), 'error');
}
