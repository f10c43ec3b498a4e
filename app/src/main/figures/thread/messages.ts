import type { Marks } from '../../common/undisturbed.ts';

/** What the thread is given when it starts. */
export interface ThreadData {
  database: string;
  /** Shared with the main process, which can't ask the thread anything when it ends. */
  marks: Marks;
}

export interface Question {
  id: number;
  model: string;
  method: string;
  args: unknown[];
}

/** The models forget what they keep. It has no answer: whatever is asked after it sees the new data. */
export type ForgetOrder = 'forget';

export type Reply = { id: number; answer: unknown } | { id: number; problem: Problem };

/** An error as it can be sent. */
export interface Problem {
  name: string;
  message: string;
  code?: string;
}
