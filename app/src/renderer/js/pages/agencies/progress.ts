import type { AgencyId, AgencyProgress } from '../../../../shared/agencies.ts';
import { createElement } from '../../elements.ts';
import { noticeLogin } from '../../shell/agencyActions.ts';
import { appState } from '../../shell/state.ts';
import { t } from '../../shell/translations.ts';
import { formatDate, formatNumber, formatPercent } from '../../texts/formats.ts';
import { findAgencyRow } from './rows.ts';

const COUNTED_STAGES = new Set(['assets', 'earnings', 'batches']);

let listening = false;

export function createProgressView(agencyId: AgencyId, hasDatabase: boolean): HTMLElement {
  const title = t(`agencies.progress.${hasDatabase ? 'refreshing' : 'building'}`);
  const view = createElement('div', { className: 'agency-progress' },
    createElement('span', { className: 'agency-progress-title' }, title),
    createElement('div', { className: 'progress', role: 'progressbar', ariaLabel: title, ariaValueMin: '0', ariaValueMax: '100' },
      createElement('div', { className: 'progress-fill' })),
    createElement('span', { className: 'agency-progress-percent' }),
    createElement('span', { className: 'agency-progress-text', ariaLive: 'polite' }));
  applyProgress(view, appState.agencyProgress[agencyId]);
  return view;
}

export function applyProgress(view: HTMLElement, progress?: AgencyProgress): void {
  const percent = progress?.percent ?? 0;
  const track = view.querySelector('.progress')!;
  track.classList.toggle('is-waiting', !progress);
  track.ariaValueNow = String(percent);
  view.querySelector<HTMLElement>('.progress-fill')!.style.width = `${percent}%`;
  view.querySelector('.agency-progress-percent')!.textContent = progress ? formatPercent(percent) : '';
  const text = view.querySelector<HTMLElement>('.agency-progress-text')!;
  text.textContent = text.title = describeProgress(progress);
}

export function describeProgress(progress?: AgencyProgress): string {
  if (!progress) return t('agencies.progress.starting');
  const { stage, current, total, month } = progress;
  const key = `agencies.progress.${stage}`;
  if (month && total) {
    const period = month.length > 4 ? formatDate(month, 'month') : month;
    return t(`${key}Month`, { month: period, current: Math.floor(current ?? 0) + 1, total });
  }
  const counts = { current: formatNumber(current ?? 0), total: formatNumber(total ?? 0) };
  if (total && COUNTED_STAGES.has(stage)) return t(`${key}Count`, counts);
  return current && ['assets', 'earnings'].includes(stage) ? t(`${key}Found`, counts) : t(key);
}

/** A push only moves the bar that is on screen, unless a new stage begins. */
export function startProgressListener(onStage: () => void): void {
  if (listening || !window.api.onAgencyProgress) return;
  listening = true;
  window.api.onAgencyProgress(({ agencyId, progress }) => {
    if (!progress) {
      delete appState.agencyProgress[agencyId];
      return;
    }
    const isNextStage = appState.agencyProgress[agencyId]?.stage !== progress.stage;
    appState.agencyProgress[agencyId] = progress;
    if (isNextStage) {
      onStage();
      void noticeLogin(agencyId, progress.stage === 'login');
    }
    const view = findAgencyRow(agencyId)?.querySelector<HTMLElement>('.agency-progress');
    if (view) applyProgress(view, progress);
  });
}
