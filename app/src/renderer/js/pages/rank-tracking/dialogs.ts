import {
  AGENCY_NAMES, type RankTracker, type ScheduleFrequency, type SearchedAgencyId,
} from '../../../../shared/rankTracking.ts';
import { createElement, findElement, setDisabled } from '../../elements.ts';

const AGENCIES = Object.entries(AGENCY_NAMES) as [SearchedAgencyId, string][];

/** Calls back with the tracker that was created. */
export function bindCreateDialog(onCreated: (id: string) => void): void {
  findElement('rank-agency-options').replaceChildren(...AGENCIES.map(([id, name]) => {
    const box = createElement('input', { type: 'checkbox', className: 'checkbox', name: 'agency', value: id });
    const option = createElement('label', { className: 'choice' },
      box, createElement('span', { className: 'swatch', ariaHidden: 'true' }), name);
    option.dataset.agency = id;
    return option;
  }));
  bindForm('rank-create', async form => {
    const data = new FormData(form);
    const tracker = await window.api.createRankTracker({
      type: 'keyword',
      assetQuery: null,
      searchPhrase: String(data.get('phrase')).trim(),
      agencies: data.getAll('agency') as SearchedAgencyId[],
      mediaType: String(data.get('media')),
      pageDepth: Number(data.get('pages')),
    });
    return () => onCreated(tracker.id);
  });
}

export function openCreate(): void {
  findElement<HTMLFormElement>('rank-create-form').reset();
  showError('rank-create', '');
  findElement<HTMLDialogElement>('rank-create-modal').showModal();
}

/** Calls back with the tracker whose schedule was saved. */
export function bindScheduleDialog(getTracker: () => RankTracker | null, onSaved: (id: string) => void): void {
  findElement('rank-schedule-open').addEventListener('click', () => {
    const tracker = getTracker();
    if (!tracker) return;
    findElement<HTMLSelectElement>('rank-frequency').value = tracker.scheduleFrequency;
    findElement<HTMLInputElement>('rank-schedule-time').value = tracker.scheduleTime || '09:00';
    findElement('rank-schedule-form').dataset.tracker = tracker.id;
    showError('rank-schedule', '');
    findElement<HTMLDialogElement>('rank-schedule-modal').showModal();
  });
  bindForm('rank-schedule', async form => {
    const id = form.dataset.tracker!;
    await window.api.updateRankTrackerSchedule(id, {
      frequency: findElement<HTMLSelectElement>('rank-frequency').value as ScheduleFrequency,
      time: findElement<HTMLInputElement>('rank-schedule-time').value,
    });
    return () => onSaved(id);
  });
}

/** Sends the form of a dialog once, and closes it when that has worked; what failed is said in it. */
function bindForm(name: string, send: (form: HTMLFormElement) => Promise<() => void>): void {
  const form = findElement<HTMLFormElement>(`${name}-form`);
  const button = findElement<HTMLButtonElement>(`${name}-save`);
  form.addEventListener('submit', async event => {
    event.preventDefault();
    if (button.disabled) return;
    showError(name, '');
    setDisabled(button, true);
    try {
      const finish = await send(form);
      findElement<HTMLDialogElement>(`${name}-modal`).close();
      finish();
    } catch (error) {
      console.error(`[${name}]`, error);
      showError(name, (error as Error).message);
    } finally {
      setDisabled(button, false);
    }
  });
}

function showError(name: string, message: string): void {
  const line = findElement(`${name}-error`);
  line.textContent = message;
  line.hidden = message === '';
}
