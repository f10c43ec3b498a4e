import { testHardDays } from '../support/hardDay.ts';

await testHardDays('getty', 1);
