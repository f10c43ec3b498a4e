import { liveHalfYear } from './live.ts';

await liveHalfYear('getty');
