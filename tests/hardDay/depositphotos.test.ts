import { testHardDays } from '../support/hardDay.ts';

await testHardDays('depositphotos', 24);
