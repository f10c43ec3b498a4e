import { testHardDays } from '../support/hardDay.ts';

await testHardDays('dreamstime', 12);
