// The reading thread from its sources: a loader that the process has does not reach its threads.
import { register } from 'tsx/esm/api';

register();
await import('../../app/src/main/figures/thread/thread.ts');
