import type { AgencyId } from '../../shared/agencies.ts';

type AgencyTaskKind = 'earnings' | 'rank-tracking';

interface QueuedTask {
  kind: AgencyTaskKind;
  settled: Promise<void>;
}

/** The first task of each queue is the one that runs. */
const queues = new Map<AgencyId, QueuedTask[]>();

/**
 * Runs the task when every earlier one of the agency has settled, so that only one at a time uses the agency's
 * session. Different agencies run side by side.
 */
export function runAgencyTask<Result>(
  agencyId: AgencyId, kind: AgencyTaskKind, task: () => Promise<Result>,
): Promise<Result> {
  const queue = queues.get(agencyId) ?? [];
  queues.set(agencyId, queue);
  const earlierTasks = queue.at(-1)?.settled ?? Promise.resolve();
  const result = earlierTasks.then(task);
  queue.push({ kind, settled: result.then(leaveQueue, leaveQueue) });
  return result;

  function leaveQueue(): void {
    queue.shift();
    if (queue.length === 0) queues.delete(agencyId);
  }
}

/** What each busy agency is doing; the pages get it as it is. */
export function getAgencyTaskState(): Partial<Record<AgencyId, { kind: AgencyTaskKind }>> {
  return Object.fromEntries([...queues].map(([agencyId, [running]]) => [agencyId, { kind: running!.kind }]));
}
