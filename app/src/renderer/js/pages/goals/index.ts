import { type GoalsOverview, type GoalsSummary, type GoalView, MOST_GOALS } from '../../../../shared/goals.ts';
import { createMeter } from '../../charts/lengths.ts';
import { watchSize } from '../../charts/size.ts';
import { bindChoice, setChoice } from '../../controls/choice.ts';
import { askToConfirm } from '../../controls/dialogs.ts';
import { createEmptyState } from '../../controls/emptyState.ts';
import { bindExports } from '../../controls/exportMenus.ts';
import { showFacts } from '../../controls/facts.ts';
import { createButton, createElement, createIcon, findElement, setDisabled } from '../../elements.ts';
import { announce } from '../../shell/events.ts';
import { showMessage } from '../../shell/toasts.ts';
import { formatDate, formatPercent } from '../../texts/formats.ts';
import { definePage, type Page } from '../definePage.ts';
import { drawNews } from '../drawNews.ts';
import { exportGoalChart } from './exportChart.ts';
import { bindForm, openForm } from './form.ts';
import { bindJourney, drawJourney, scrollToToday } from './journey.ts';
import { drawCoverage, drawMethod, drawRecord, type Ledger } from './ledger.ts';
import { describeOutcome } from './outcomeLedger.ts';
import { drawSimpleGoal } from './simpleGoal.ts';
import { countMonths, tr } from './texts.ts';
import { describeUploadPlan } from './uploadLedger.ts';

/** The goal that the user has chosen. While there is none with this id, the newest one is shown. */
let selectedId: number | null = null;
let drawnId: number | null = null;

const page: Page<GoalsOverview> = definePage<GoalsOverview>({
  name: 'goals',
  bind() {
    bindJourney();
    bindForm({ getSummary: () => page.getData()?.summary ?? null, onSaved: showChanged });
    bindChoice(findElement('goals-tabs'), id => select(Number(id)));
    findElement('goals-add').addEventListener('click', () => openForm());
    bindActions();
    watchSize(findElement('goals-workspace'), () => {
      const goal = getSelected();
      if (goal?.history) drawJourney(describeGoal(goal, page.getData()!.summary).journey);
    });
  },
  load: () => window.api.getGoalsOverview(),
  draw,
  // The goals that were read before stay below the message: they still hold, but for what has just been changed.
  showFailure: error => showNotice(createEmptyState((error as Error).message)),
});

function bindActions(): void {
  bindExports(findElement('goals-export'), format => exportGoalChart(getSelected()!, format), showFailure);

  const toggle = findElement<HTMLButtonElement>('goals-show');
  toggle.addEventListener('click', async () => {
    const { id, dashboardVisible } = getSelected()!;
    setDisabled(toggle, true);
    try {
      await window.api.setGoalDashboardVisible(id, !dashboardVisible);
      await showChanged(id);
    } catch (error) {
      showFailure(error);
    } finally {
      setDisabled(toggle, false);
    }
  });

  findElement('goals-edit').addEventListener('click', () => openForm(getSelected()));
  findElement('goals-delete').addEventListener('click', async () => {
    const { id, name } = getSelected()!;
    if (!await askToConfirm(tr('deleteConfirm', { name }), tr('delete'))) return;
    try {
      await window.api.deleteGoal(id);
      await showChanged(null);
    } catch (error) {
      showFailure(error);
    }
  });
}

/** Reads the goals again after a change, and tells the dashboard. */
function showChanged(id: number | null): Promise<void> {
  selectedId = id;
  announce('app:goals-dashboard-changed', null);
  return page.refresh();
}

function showFailure(error: unknown): void {
  showMessage((error as Error).message, 'error');
}

function getSelected(): GoalView | null {
  const goals = page.getData()?.goals ?? [];
  return goals.find(({ id }) => id === selectedId) ?? goals[0] ?? null;
}

function select(id: number): void {
  selectedId = id;
  page.redraw();
}

function draw({ summary, goals }: GoalsOverview): void {
  const goal = getSelected();
  findElement('goals-updated').textContent = `${tr('updated')} ${formatDate(summary.asOf)}`;
  drawTabs(goals, goal);
  // The name of a monthly goal is the page's heading.
  findElement('page-goals').classList.toggle('is-outcome-ledger', goal?.period === 'monthly');
  const detail = findElement('goals-detail');
  const hadFocus = detail.contains(document.activeElement);
  detail.hidden = !goal;
  if (goal) drawNews(detail.id, { goal, summary }, drawGoal);
  if (page.hasFailed()) return;
  showNotice(goal ? null : createInvitation());
  // The button that has deleted the last goal is gone.
  if (hadFocus && !goal) findElement('goals-notice').querySelector('button')?.focus();
}

function createInvitation(): HTMLElement {
  const button = createButton('button--primary', () => openForm(), tr('setGoal'));
  const state = createEmptyState(tr('noGoals'), tr('noGoalsHelp'), button);
  state.prepend(createIcon('goals'));
  return state;
}

/** A message above the goal, or in its place. */
function showNotice(notice: HTMLElement | null): void {
  const place = findElement('goals-notice');
  place.hidden = !notice;
  place.replaceChildren(...(notice ? [notice] : []));
}

function drawTabs(goals: readonly GoalView[], selected: GoalView | null): void {
  const tabs = findElement('goals-tabs');
  const hasFocus = tabs.contains(document.activeElement);
  tabs.replaceChildren(...goals.map(({ id, name }) => {
    const tab = createElement('button', { type: 'button', role: 'tab', value: String(id), title: name }, name);
    tab.setAttribute('aria-controls', 'goals-detail');
    return tab;
  }));
  setChoice(tabs, String(selected?.id ?? ''));
  if (hasFocus) tabs.querySelector<HTMLElement>('.active')?.focus({ preventScroll: true });

  const add = findElement('goals-add');
  add.hidden = goals.length >= MOST_GOALS;
  add.lastElementChild!.textContent = tr(goals.length === 0 ? 'setGoal' : 'setAnotherGoal');
}

function drawGoal({ goal, summary }: { goal: GoalView; summary: GoalsSummary }): void {
  const { mode, name, startDate, months, dashboardVisible, history } = goal;
  findElement('goals-kind').textContent = tr(mode === 'uploads' ? 'setPace' : 'outcomeGoal');
  findElement('goals-name').textContent = name;
  const length = history ? ` · ${countMonths('forMonths', months)}` : '';
  findElement('goals-span').textContent = `${tr('started', { date: formatDate(startDate) })}${length}`;
  const toggle = findElement('goals-show');
  toggle.ariaPressed = String(dashboardVisible);
  toggle.lastElementChild!.textContent = tr(dashboardVisible ? 'shownOnDashboard' : 'showOnDashboard');
  const monthlyParts = findElement('goals-detail').querySelectorAll<HTMLElement>('[data-monthly]');
  for (const part of monthlyParts) part.hidden = !history;
  drawMethod(summary, history !== null);
  if (history) return drawLedger(goal, describeGoal(goal, summary));
  drawGained(null);
  drawSimpleGoal(goal, summary);
}

function describeGoal(goal: GoalView, summary: GoalsSummary): Ledger {
  return goal.mode === 'uploads' ? describeUploadPlan(goal, summary) : describeOutcome(goal, summary);
}

function drawLedger(goal: GoalView, { steps, journey, gained, now, record, outlook }: Ledger): void {
  showFacts('goals-steps', steps);
  drawJourney(journey);
  if (drawnId !== goal.id) scrollToToday(goal.history!.months);
  drawnId = goal.id;
  drawGained(gained);
  findElement('goals-now-title').hidden = true;
  showFacts('goals-now', now);
  drawRecord(record);
  showFacts('goals-outlook', outlook);
  drawCoverage(goal);
}

/** How much of the way from the starting reference to the target the latest month has made. */
function drawGained(gained: number | null): void {
  const line = findElement('goals-gained');
  line.hidden = gained === null;
  if (gained === null) return;
  const write = (share: number) => formatPercent(Math.max(0, share));
  line.replaceChildren(createMeter(gained), createElement('span', {},
    createElement('b', {}, write(gained)),
    ` ${tr('increaseAchieved')} · ${write(100 - gained)} ${tr('stillToGain')}`));
}
