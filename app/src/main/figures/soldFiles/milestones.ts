import type { Milestone } from '../../../shared/soldFiles.ts';

const STEPS = [10, 50, 100, 250];
const STEP = 500;

/** What is special about a sale of a file, by how many there have been with it. */
export function milestone(sequence: number): Milestone | null {
  if (sequence === 1) return { count: 1, label: 'FIRST SALE' };
  const isStep = STEPS.includes(sequence) || (sequence > 0 && sequence % STEP === 0);
  return isStep ? { count: sequence, label: `${sequence.toLocaleString('en-US')}TH SALE` } : null;
}

/** The last round number that a file's sales have passed. */
export function highestMilestone(sales: number): Milestone | null {
  const count = sales >= STEP ? sales - (sales % STEP) : STEPS.findLast(step => step >= 50 && step <= sales);
  return count ? { count, label: `${count.toLocaleString('en-US')}+ SALES` } : null;
}
