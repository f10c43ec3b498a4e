import { blendedRpi, mapCategories, NO_UPLOADS, uploadTotal } from '../../../../shared/goalProjection.ts';
import {
  type GoalInput, type GoalMetric, type GoalsSummary, type GoalView, MOST_UPLOADS, uploadCategories, type UploadMix,
} from '../../../../shared/goals.ts';
import { bindChoice, getChoice, setChoice } from '../../controls/choice.ts';
import { saveDialog } from '../../controls/dialogs.ts';
import { createElement, findElement } from '../../elements.ts';
import { formatNumber, NO_VALUE } from '../../texts/formats.ts';
import {
  findPlanStart, isTarget, planEndMonth, type PlanStart, projectedAfter, readMonths, scenarioPace,
} from './planning.ts';
import {
  countFiles, countFilesPerMonth, countMonths, formatMix, formatTarget, formatted, rpiMoney, tr,
} from './texts.ts';

type Row = [label: string, value: string, note?: string];

const SUGGESTED_MONTHS = [4, 6, 12];
const TARGET_TEXTS = { earnings: 'monthlyEarningsTarget', downloads: 'monthlyDownloadsTarget' };
const ESTIMATE_TEXTS = { earnings: 'estimatedMonthlyEarnings', downloads: 'estimatedMonthlyDownloads' };

let edited: GoalView | null = null;
let getSummary: () => GoalsSummary | null;

interface FormOptions {
  getSummary(): GoalsSummary | null;
  onSaved(id: number): void;
}

export function bindForm(options: FormOptions): void {
  getSummary = options.getSummary;
  bindChoice(findElement('goals-mode'), updatePreview);
  const form = findElement<HTMLFormElement>('goals-form');
  form.addEventListener('input', updatePreview);
  form.addEventListener('submit', event => {
    event.preventDefault();
    void save(options.onSaved);
  });
}

/** Opens the dialog on a goal, or empty. */
export function openForm(goal: GoalView | null = null): void {
  // While a save runs, which can fail, the dialog keeps what was entered.
  if (!findElement<HTMLButtonElement>('goal-save').disabled) fillForm(goal);
  findElement<HTMLDialogElement>('goals-modal').showModal();
}

function fillForm(goal: GoalView | null): void {
  edited = goal;
  findElement('goals-dialog-title').textContent = tr(goal ? 'editGoal' : 'makeGoal');
  findElement('goal-form-error').hidden = true;
  setChoice(findElement('goals-mode'), goal?.mode ?? 'outcome');
  findField('goal-name').value = goal?.name ?? '';
  findField('goal-metric').value = goal?.metric ?? 'earnings';
  findField('goal-target').value = String(goal?.target ?? '');
  findField('goal-months').value = String(goal?.months ?? 6);
  writeUploadMix(goal?.uploadsByType ?? NO_UPLOADS);
  updatePreview();
}

async function save(onSaved: (id: number) => void): Promise<void> {
  const button = findElement<HTMLButtonElement>('goal-save');
  if (button.disabled) return;
  const uploadsByType = readUploadMix();
  const input: GoalInput = {
    name: findField('goal-name').value,
    mode: getMode(),
    metric: getMetric(),
    period: 'monthly',
    target: Number(findField('goal-target').value),
    months: Number(findField('goal-months').value),
    uploadsByType,
    uploadsPerMonth: uploadTotal(uploadsByType),
  };
  await saveDialog(findElement('goals-modal'), {
    buttons: [button],
    save: () => (edited ? window.api.updateGoal(edited.id, input) : window.api.createGoal(input)),
    onSaved,
    showError({ message }) {
      const error = findElement('goal-form-error');
      error.textContent = message;
      error.hidden = false;
      error.scrollIntoView({ block: 'nearest' });
    },
  });
}

/** What the typed plan leads to. */
function updatePreview(): void {
  const isOutcome = getMode() === 'outcome';
  const metric = isOutcome ? getMetric() : 'earnings';
  const target = Number(findField('goal-target').value);
  adaptTarget(isOutcome, getMetric(), target);
  findElement('goal-summary-title').textContent = tr(isOutcome ? 'outcomePlanTitle' : 'uploadPlanTitle');
  findElement('goal-summary-help').textContent = tr(isOutcome ? 'outcomePlanHelp' : 'uploadPlanHelp');
  findElement('goal-suggestions').hidden = !isOutcome;

  const summary = getSummary();
  const start = summary && findPlanStart(summary, edited);
  const months = readMonths(findField('goal-months').value);
  const mix = readUploadMix();
  const estimate = start && projectedAfter(mix, months, metric, start);
  const baseline = start && projectedAfter(NO_UPLOADS, months, metric, start);
  const addition = estimate === null || baseline === null ? null : Math.max(0, estimate - baseline);
  const uploads = uploadTotal(mix);
  const planned: Row = [tr('plannedFiles'), `+${formatNumber(uploads * months)}`];
  const files = summary?.uniqueFiles ?? 0;
  const rows: Row[] = isOutcome ? [
    [tr('monthlyUploadPace'), countFilesPerMonth(uploads), uploads > 0 ? formatMix(mix) : ''],
    planned,
    [tr(TARGET_TEXTS[metric]), isTarget(target) ? formatTarget(metric, target) : NO_VALUE],
    [tr(ESTIMATE_TEXTS[metric]), estimate === null ? NO_VALUE : formatted(metric, estimate)],
  ] : [
    [tr('currentPortfolio'), countFiles(files)],
    planned,
    [tr('portfolioAfterPlan'), countFiles(files + uploads * months)],
    [tr('estimatedAdditionalMonthlyEarnings'), addition === null ? NO_VALUE : formatted('earnings', addition)],
  ];
  findElement('goal-form-preview').replaceChildren(
    createElement('dl', {}, ...rows.map(([label, value, note]) => createElement('div', {},
      createElement('dt', {}, label),
      createElement('dd', {}, value, ...(note ? [createElement('small', {}, note)] : []))))),
    createEstimateNote(start, months));
  if (isOutcome) showSuggestions(start, metric, target, months, mix);
}

function adaptTarget(isOutcome: boolean, metric: GoalMetric, target: number): void {
  const field = findField('goal-target');
  field.min = field.step = metric === 'downloads' ? '1' : '0.01';
  field.required = isOutcome;
  // A field that isn't shown must not keep the plan from being saved.
  field.disabled = !isOutcome;
  field.closest<HTMLElement>('[data-outcome]')!.hidden = !isOutcome;
  findElement('goal-target-label').textContent = tr(TARGET_TEXTS[metric]);
  findElement('goal-yearly-equivalent').textContent = isTarget(target) ? formatted(metric, target * 12) : NO_VALUE;
}

function showSuggestions(
  start: PlanStart | null, metric: GoalMetric, target: number, months: number, typed: UploadMix,
): void {
  const suggestions = (start ? SUGGESTED_MONTHS : []).flatMap(length => {
    const mix = scenarioPace(target, length, metric, start!);
    return mix ? [{ length, mix, estimate: projectedAfter(mix, length, metric, start!) }] : [];
  });
  const list = findElement('goal-scenario-list');
  const focused = list.contains(document.activeElement) ? (document.activeElement as HTMLButtonElement).value : null;
  list.replaceChildren(...suggestions.map(({ length, mix, estimate }) => {
    const uploads = uploadTotal(mix);
    const isChosen = length === months && uploadCategories.every(category => mix[category] === typed[category]);
    const button = createElement('button', {
      type: 'button', value: String(length), className: isChosen ? 'active' : '', ariaPressed: String(isChosen),
      disabled: uploads > MOST_UPLOADS,
    },
    createElement('strong', {}, countMonths('forMonths', length)),
    createElement('b', {}, countFilesPerMonth(uploads)),
    createElement('span', {}, formatMix(mix)),
    createElement('small', {}, estimate === null ? tr('notEnoughData') : tr('scenarioEstimate', {
      metric: tr(`${metric}InText`), value: formatted(metric, estimate),
    })));
    button.addEventListener('click', () => {
      findField('goal-months').value = String(length);
      writeUploadMix(mix);
      updatePreview();
    });
    return button;
  }));
  if (focused) list.querySelector<HTMLElement>(`[value="${focused}"]`)?.focus({ preventScroll: true });
  const note = findElement('goal-suggestions-empty');
  // If there are too few sales for an estimate, the estimate's own note says so already.
  note.hidden = suggestions.length > 0 || !start?.summary.estimateAvailable;
  note.textContent = tr(isTarget(target) ? 'insufficientData' : 'enterTargetForSuggestions');
}

/** Where the estimate comes from: what a file of each kind brings in the plan's last month. */
function createEstimateNote(start: PlanStart | null, months: number): HTMLElement {
  if (!start?.summary.estimateAvailable) return createElement('p', { className: 'notice' }, tr('insufficientData'));
  const month = planEndMonth(months, start);
  const amounts = mapCategories(category => rpiMoney(blendedRpi(start.summary, category, month, 'earnings')));
  const rates = [
    tr('rateOfPhotos', { amount: amounts.photos }), tr('rateOfVideos', { amount: amounts.videos }),
    tr('rateOfAiPhotos', { amount: amounts.aiPhotos }), tr('rateOfAiVideos', { amount: amounts.aiVideos }),
  ].map(rate => createElement('b', {}, rate));
  const separators = document.documentElement.lang.startsWith('en') ? [', ', ', ', ', and '] : [' · ', ' · ', ' · '];
  const [before, after] = tr('rpiBasis').split('{values}');
  const isOpen = document.querySelector<HTMLDetailsElement>('#goal-form-preview details')?.open ?? true;
  return createElement('details', { className: 'disclosure', open: isOpen },
    createElement('summary', {}, tr('estimateMethodTitle')),
    createElement('p', {}, before!, ...rates.flatMap((rate, index) => [rate, separators[index] ?? '']), after!, ' ',
      createElement('b', {}, tr('estimateCaution'))));
}

function readUploadMix(): UploadMix {
  return mapCategories(category => Math.max(0, Math.floor(Number(findField(`goal-uploads-${category}`).value) || 0)));
}

function writeUploadMix(mix: Readonly<UploadMix>): void {
  for (const category of uploadCategories) findField(`goal-uploads-${category}`).value = String(mix[category]);
}

function getMode(): GoalInput['mode'] {
  return getChoice(findElement('goals-mode'));
}

function getMetric(): GoalMetric {
  return findField('goal-metric').value as GoalMetric;
}

/** An input, or a list that is used like one. */
function findField(id: string): HTMLInputElement {
  return findElement<HTMLInputElement>(id);
}
