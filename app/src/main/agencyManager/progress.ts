import { getWindows } from '../../platform/index.ts';
import type { AgencyId, AgencyProgress } from '../../shared/agencies.ts';
import { push } from '../common/channel.ts';

/** A step of a run and its share of the bar, in any unit. */
type Stage = readonly [name: string, weight: number];

type ProgressSender = (agencyId: AgencyId, progress: AgencyProgress | null) => void;

/** `areFilesLast`: the sales come first. `comparison`: whether the run ends with comparing all items with the agency's lists. */
type ProgressOptions = { stages: readonly Stage[] } | { assets: boolean; areFilesLast?: boolean; statuses?: boolean; comparison?: boolean };

export interface ProgressReporter {
  /**
   * Says which stage the run is in and, where it can tell, how far. A stage that the run does not have is ignored, but for
   * 'login' and 'botCheck': any run can have to wait for the user.
   */
  (stage: string, current?: number | null, total?: number | null, month?: string): void;
  /** Takes out a stage that turned out not to apply; those after it share its part of the bar. */
  drop(stage: string): void;
  /** Says again what the run does, when it no longer waits for the user. */
  goOn(): void;
  /** The stages with their shares in percent. */
  stages(): Stage[];
}

const WAITS_FOR_USER = ['login', 'botCheck'];

const FILES: Stage[] = [['portfolio', 4], ['assets', 62], ['statuses', 8]];
const PLANS = {
  full: [['session', 3], ['summary', 3], ...FILES, ['earnings', 15], ['finishing', 5]],
  filesLast: [['session', 3], ['summary', 3], ['earnings', 15], ...FILES, ['finishing', 5]],
  earningsOnly: [['session', 8], ['summary', 8], ['statuses', 14], ['earnings', 60], ['finishing', 10]],
} satisfies Record<string, Stage[]>;

/** To compare all items takes longer than all that comes before. */
const COMPARISON_WEIGHT = 150;

export function createProgressReporter(
  agencyId: AgencyId, options: ProgressOptions, send: ProgressSender = sendToEveryWindow,
): ProgressReporter {
  let stages = scaleTo(100, 'stages' in options ? options.stages : choosePlan(options));
  let highest = 0;
  let reached = -1;
  let latest: AgencyProgress | null = null;

  function report(stage: string, current?: number | null, total?: number | null, month?: string): void {
    const position = findStage(stage);
    if (WAITS_FOR_USER.includes(stage)) send(agencyId, { stage, current: null, total: null, percent: highest });
    if (position === -1) return;
    reached = Math.max(reached, position);
    const count = toFiniteNumber(current);
    const goal = toFiniteNumber(total);
    const isMeasured = count !== null && goal !== null && goal > 0;
    const fraction = isMeasured ? Math.min(Math.max(count / goal, 0), 1) : 0;
    const percent = sumWeights(stages.slice(0, position)) + stages[position]![1] * fraction;
    highest = Math.max(highest, Math.round(percent));
    latest = { stage, current: count, total: isMeasured ? goal : null, ...(month && { month }), percent: highest };
    send(agencyId, latest);
  }

  function goOn(): void {
    if (latest) send(agencyId, latest);
  }

  function drop(stage: string): void {
    const position = findStage(stage);
    if (position <= reached) return;
    const before = stages.slice(0, position);
    stages = [...before, ...scaleTo(100 - sumWeights(before), stages.slice(position + 1))];
  }

  function findStage(stage: string): number {
    return stages.findIndex(([name]) => name === stage);
  }

  return Object.assign(report, { drop, goOn, stages: () => [...stages] });
}

/** Ends the agency's bar. */
export function clearAgencyProgress(agencyId: AgencyId, send: ProgressSender = sendToEveryWindow): void {
  send(agencyId, null);
}

export function getGettyStages(
  { earnings, statusOnly = false }: { earnings: boolean; statusOnly?: boolean },
): Stage[] {
  return [
    ...(statusOnly ? [] : [['summary', 5], ['portfolio', 3], ['assets', 20]] as const),
    ['session', 4], ['batches', 40], ['processing', 5],
    ...(earnings ? [['earnings', 10]] as const : []),
    ...(statusOnly ? [] : [['reconcile', 8]] as const),
    ['finishing', 5],
  ];
}

export function sendToEveryWindow(agencyId: AgencyId, progress: AgencyProgress | null): void {
  for (const window of getWindows()) push(window, 'agency:progress', { agencyId, progress });
}

function choosePlan({ assets, areFilesLast, statuses, comparison }: Exclude<ProgressOptions, { stages: unknown }>): Stage[] {
  const plan: Stage[] = !assets ? PLANS.earningsOnly : areFilesLast ? PLANS.filesLast : PLANS.full;
  return plan.filter(([name]) => statuses || name !== 'statuses')
    .map(([name, weight]) => [name, comparison && name === 'finishing' ? COMPARISON_WEIGHT : weight]);
}

function scaleTo(share: number, stages: readonly Stage[]): Stage[] {
  const sum = sumWeights(stages);
  return stages.map(([name, weight]) => [name, sum > 0 ? (weight * share) / sum : weight]);
}

function sumWeights(stages: readonly Stage[]): number {
  return stages.reduce((sum, [, weight]) => sum + weight, 0);
}

function toFiniteNumber(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) ? value : null;
}
