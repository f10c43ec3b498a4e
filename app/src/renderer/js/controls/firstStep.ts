import { AGENCY_NAMES, type AgencyId } from '../../../shared/agencies.ts';
import { hasAgencyDatabase } from '../../../shared/agencyDatabase.ts';
import { createElement, createIcon } from '../elements.ts';

/**
 * What a new user does next, for a place that is empty whatever the filters are: no agency has been read yet. Nothing once
 * one has been, or while the first one is.
 */
export function createFirstStep(): HTMLElement[] {
  const { getAgencyState, isAgencyScraping } = window.appActions;
  const ids = Object.keys(AGENCY_NAMES) as AgencyId[];
  if (ids.some(id => hasAgencyDatabase(getAgencyState(id)) || isAgencyScraping(id))) return [];
  const isConnected = ids.some(id => getAgencyState(id).enabled);
  const text = window.t(isConnected ? 'settings.updateAllNothingBuilt' : 'dashboard.trend.loginAgency');
  return [createElement('span', {}, text), createAgenciesButton()];
}

export function createAgenciesButton(): HTMLButtonElement {
  const button = createElement('button', { type: 'button', className: 'button button--small' },
    createIcon('agencies'), window.t('nav.agencies'));
  button.addEventListener('click', () => window.appRouter.showPage('agencies'));
  return button;
}
