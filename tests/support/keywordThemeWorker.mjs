// The thread that looks for themes from its sources: a loader that the process has does not reach its threads.
import { register } from 'tsx/esm/api';

register();
await import('../../app/src/main/keywordThemes/worker.ts');
