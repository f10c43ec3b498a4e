import { liveHalfYear } from './live.ts';

await liveHalfYear('pond5');
