import { testHardDays } from '../support/hardDay.ts';

await testHardDays('shutterstock', 3);
