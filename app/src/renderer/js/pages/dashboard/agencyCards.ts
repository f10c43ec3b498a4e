/*
 * Draws the connected agencies on the dashboard, each with its status, its value for the selected
 * metric, the age of its data and a button. The agencies come from the dashboard's state, and
 * whether an update runs or has failed is asked of the shell at each drawing. A full drawing
 * rebuilds the cards, while a lighter one rewrites only the ages and relies on the cards that the
 * full one left. Buttons start an update, or lead to the agencies page where a first build is
 * needed.
 */
import { type AgencyId, needsLogin } from '../../../../shared/agencies.ts';
import { getLastUpdate, hasAgencyDatabase } from '../../../../shared/agencyDatabase.ts';
import type { DashboardAgency } from '../../../../shared/dashboard.ts';
import {
  createElement, createIcon, findElement, redrawButtons, scrollToElement, setDisabled,
} from '../../elements.ts';
import { appActions } from '../../shell/agencyActions.ts';
import { agencyRefresh } from '../../shell/agencyRefresh.ts';
import { appRouter } from '../../shell/router.ts';
import { formatDateTime, getStatusClass, t, translateStatus } from '../../shell/translations.ts';
import { findAgencyRow } from '../agencies/rows.ts';
import { currency, relativeCompact } from './formatting.ts';
import { dashboardState, getConnectedAgencies } from './state.ts';

/**
 * How long openAgencyBuild keeps the row marked, in milliseconds.
 */
const HIGHLIGHT_MS = 2600;

export function bindAgencies(): void {
  findElement('dashboard-update-all').addEventListener('click', () => {
    // The click does not wait for the result, so a failure has to be caught here, where it is
    // logged.
    agencyRefresh.updateAll('manual').catch(error => console.error('[dashboard] Update of all agencies failed:', error));
  });
}

export function renderAgencies(): void {
  const connected = getConnectedAgencies();
  // Without a connected agency the whole area is hidden, but its contents are still brought up to
  // date.
  findElement('dashboard-agency-area').hidden = connected.length === 0;
  redrawButtons(findElement('dashboard-agencies'), ...connected.map(createAgencyCard));

  const batchRuns = appActions.isAgencyBatchUpdating();
  const button = findElement<HTMLButtonElement>('dashboard-update-all');
  const icon = createIcon('refresh');
  icon.classList.toggle('is-turning', batchRuns);
  // One agency that is being updated by itself is enough to block the update of all, as is a batch
  // that runs already.
  setDisabled(button, batchRuns || connected.length === 0 || connected.some(({ id }) => appActions.isAgencyScraping(id)));
  button.replaceChildren(icon, t(`dashboard.agencies.${batchRuns ? 'updatingAll' : 'updateAll'}`));
}

/** The rest of the cards stays, with what the pointer and the keyboard are on. */
export function renderAges(): void {
  const ages = document.querySelectorAll('.dashboard-agency-age');
  // Ages and agencies are matched by position. The cards must come from a drawing with the same
  // agencies in the same order, so renderAgencies has to run first whenever these change.
  getConnectedAgencies().forEach((agency, index) => { ages[index]!.textContent = relativeCompact(getLastUpdate(agency)); });
}

function createAgencyCard(agency: DashboardAgency): HTMLElement {
  const lastUpdate = getLastUpdate(agency);
  // A failed update goes before the agency's own status: the card then looks like an error and
  // gives the reason, even where the agency itself is connected. Without a problem, a needed login
  // or an error is named, and otherwise the agency is online.
  const problem = findUpdateProblem(agency);
  const status = problem
    ?? (needsLogin(agency) || agency.status === 'error' ? translateStatus(agency) : t('dashboard.agencies.online'));
  // The card has room only for a short age, so the tip gives the full time.
  const updatedLabel = lastUpdate
    ? `${t('dashboard.agencies.lastUpdate')}: ${formatDateTime(lastUpdate)}`
    : t('dashboard.agencies.neverUpdated');
  return createElement('li', { className: 'dashboard-agency' },
    createElement('span', {
      className: `status ${getStatusClass(problem ? 'error' : agency.status)}`, role: 'img', title: status, ariaLabel: status,
    }),
    createElement('span', { className: 'dashboard-agency-name', title: agency.name },
      agency.name, ...(needsLogin(agency) ? [createElement('small', {}, translateStatus(agency))] : [])),
    createElement('strong', {}, currency(agency.values[dashboardState.selectedMetric])),
    createUpdateButton(agency),
    createElement('span', { className: 'dashboard-agency-age', title: updatedLabel }, relativeCompact(lastUpdate)));
}

/** Why the latest update has failed, as the agency's own row says it. A running one may do better. */
function findUpdateProblem(agency: DashboardAgency): string | null {
  // An agency that needs a login says so itself, and while an update runs the result of the one
  // before no longer counts.
  if (needsLogin(agency) || appActions.isAgencyScraping(agency.id)) return null;
  return appActions.getAgencyState(agency.id).updateProblem ?? null;
}

/**
 * The order of the cases matters. A running update is checked first, so that a first build in
 * progress shows a turning icon and not the button to start it.
 */
function createUpdateButton(agency: DashboardAgency): HTMLButtonElement {
  const { id, name } = agency;
  if (appActions.isAgencyScraping(id)) {
    const button = createIconButton(id, 'refresh', `${t('dashboard.agencies.updating')} ${name}`);
    button.disabled = true;
    // The icon is the only child that createIconButton gives the button.
    button.firstElementChild!.classList.add('is-turning');
    return button;
  }
  if (!hasAgencyDatabase(agency)) {
    const button = createIconButton(id, 'database', `${name}: ${t('dashboard.agencies.buildDatabase')}`);
    button.classList.add('dashboard-agency-build');
    button.addEventListener('click', () => openAgencyBuild(id));
    return button;
  }
  const button = createIconButton(id, 'refresh', `${t('dashboard.agencies.update')} ${name}`);
  // The agency's turn may still come in the batch, so it cannot be started by itself meanwhile.
  button.disabled = appActions.isAgencyBatchUpdating();
  button.addEventListener('click', () => {
    // The shell has told the user; its events bring the new state.
    appActions.scrapeAgency(id).catch(error => console.error(`[dashboard] Scrape failed for ${id}:`, error));
  });
  // Reached only by an agency that has a database and is not being updated.
  return button;
}

/**
 * The button shows only an icon, so its label is given both as the tip and as the name for screen
 * readers.
 */
function createIconButton(value: AgencyId, icon: string, label: string): HTMLButtonElement {
  return createElement('button', {
    type: 'button', value, className: 'button button--small button--icon button--ghost', title: label, ariaLabel: label,
  }, createIcon(icon));
}

/** The first build takes long and shows its progress on the agencies page, so it starts there. */
function openAgencyBuild(agencyId: AgencyId): void {
  // The page has to be shown first, since a row on a hidden page can be neither scrolled to nor
  // focused.
  appRouter.showPage('agencies');
  const row = findAgencyRow(agencyId);
  // Without a row the user is still on the agencies page, just without the guidance to a place on
  // it.
  if (!row) return;
  scrollToElement(row, 'center');
  // The row has just been brought to the centre, and a focus that scrolls would move it again.
  row.querySelector<HTMLElement>('[name="update"]')?.focus({ preventScroll: true });
  row.classList.add('agency-row-highlight');
  setTimeout(() => row.classList.remove('agency-row-highlight'), HIGHLIGHT_MS);
}
