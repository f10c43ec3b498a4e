import { testHabits } from '../support/habits.ts';

await testHabits('pond5', [
  [
    'late sales', 'corrected amounts', 'withdrawn sales', 'renamed products', 'a sale without an amount',
    'page sizes before the years',
  ],
  [
    'files listed twice', 'files without a name', 'files without details', 'a slow start', 'a renewed session',
    'a lost month',
  ],
  ['counts too high', 'two days closed', 'a wrong year', 'figures that never come'],
  ['counts too low', 'two days of works', 'news in between', 'a single year', 'sales of tomorrow'],
]);
