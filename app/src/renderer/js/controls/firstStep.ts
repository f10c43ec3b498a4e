import { AGENCY_NAMES, type AgencyId } from '../../../shared/agencies.ts';
import { hasAgencyDatabase } from '../../../shared/agencyDatabase.ts';
import { createButton, createElement, createIcon } from '../elements.ts';
import { appActions } from '../shell/agencyActions.ts';
import { appRouter } from '../shell/router.ts';
import { t } from '../shell/translations.ts';

/**
 * What a new user does next or waits for, in a place that is empty whatever the filters are: no agency has been read yet.
 * Empty once one has been read. On every page the text changes by itself with the agencies' state.
 */
export function createFirstStep(): HTMLElement[] {
  const ids = Object.keys(AGENCY_NAMES) as AgencyId[];
  if (ids.some(id => hasAgencyDatabase(appActions.getAgencyState(id)))) return [];
  return [createElement('span', { className: 'next-step' }, createElement('span', {}, t(chooseText(ids))), createAgenciesButton())];
}

window.addEventListener('app:agency-state-changed', () => {
  for (const step of document.querySelectorAll('.next-step')) step.replaceWith(...createFirstStep());
});

export function createAgenciesButton(): HTMLButtonElement {
  return createButton('button--small', () => appRouter.showPage('agencies'), createIcon('agencies'), t('nav.agencies'));
}

function chooseText(ids: AgencyId[]): string {
  const { getAgencyState, isAgencyScraping } = appActions;
  if (ids.some(isAgencyScraping)) return 'settings.firstUpdateRunning';
  return ids.some(id => getAgencyState(id).enabled) ? 'settings.updateAllNothingBuilt' : 'dashboard.trend.loginAgency';
}
