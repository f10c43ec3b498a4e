import { testHardDays } from '../support/hardDay.ts';

await testHardDays('adobe', 1);
