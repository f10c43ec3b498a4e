import assert from 'node:assert/strict';

interface Outcome {
  success: boolean;
  message?: string;
}

/** Everything was updated. The message stands beside the success, so that a failed test shows the reason. */
export function assertUpdated({ success, message }: Outcome, why?: string): void {
  assert.deepEqual([success, message], [true, undefined], why);
}
