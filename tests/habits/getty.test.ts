import { testHabits } from '../support/habits.ts';

await testHabits('getty', [
  [
    'an apology for statements', 'half a batch', 'contracts apart', 'other invoice numbers', 'withdrawn royalties',
    'renamed products', 'a closed portfolio',
  ],
  [
    'counts that differ', 'files listed twice', 'young batches only', 'a guarded portfolio', 'a slow start',
    'a renewed session',
  ],
  ['counts too high', 'two days closed', 'a month in the archive'],
  ['counts too low', 'two days of works', 'news in between'],
]);
