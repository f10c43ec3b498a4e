import { testHardDays } from '../support/hardDay.ts';

await testHardDays('pond5', 1);
