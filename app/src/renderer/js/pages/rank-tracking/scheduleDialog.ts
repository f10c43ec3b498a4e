/*
 * Fills the schedule dialog from the current tracker when it is opened and sends the chosen
 * frequency and time when its form is submitted. The form element itself carries the tracker's id
 * from the one step to the other.
 */
import type { RankTracker, ScheduleFrequency } from '../../../../shared/rankTracking.ts';
import { findElement } from '../../elements.ts';
import { bindForm, showError } from './dialogForm.ts';

/** Calls back with the tracker whose schedule was saved. */
export function bindScheduleDialog(getTracker: () => RankTracker | null, onSaved: (id: string) => void): void {
  const frequency = findElement<HTMLSelectElement>('rank-frequency');
  const time = findElement<HTMLInputElement>('rank-schedule-time');
  findElement('rank-schedule-open').addEventListener('click', () => {
    const tracker = getTracker();
    if (!tracker) return;
    frequency.value = tracker.scheduleFrequency;
    // An empty time counts as missing too, so the field opens with nine o'clock.
    time.value = tracker.scheduleTime || '09:00';
    // Kept so that the save goes to the tracker the dialog was opened for, whatever `getTracker`
    // would answer by then.
    findElement('rank-schedule-form').dataset.tracker = tracker.id;
    showError('rank-schedule', '');
    findElement<HTMLDialogElement>('rank-schedule-modal').showModal();
  });
  bindForm('rank-schedule', async form => {
    const id = form.dataset.tracker!;
    const schedule = { frequency: frequency.value as ScheduleFrequency, time: time.value };
    await window.api.updateRankTrackerSchedule(id, schedule);
    return () => onSaved(id);
  });
}
