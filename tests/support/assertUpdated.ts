import assert from 'node:assert/strict';

interface Outcome {
  success: boolean;
  message?: string;
  error?: { message: string };
}

/** Everything was updated. The messages stand beside the success, so that a failed test shows the reason and the step. */
export function assertUpdated({ success, message, error }: Outcome, why?: string): void {
  assert.deepEqual([success, message, error?.message], [true, undefined, undefined], why);
}
