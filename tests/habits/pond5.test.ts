import { testHabits } from '../support/habits.ts';

await testHabits('pond5', [
  [
    'late sales', 'corrected amounts', 'withdrawn sales', 'renamed products', 'a sale without an amount',
    'page sizes before the years',
  ],
  [
    'files listed twice', 'files without a name', 'files without details', 'a slow start', 'a renewed session',
    'a lost month', 'another order', 'refunds larger than sales',
  ],
  [
    'counts too high', 'two days closed', 'a wrong year', 'figures that never come', 'quotes in names',
    'a year without a statement',
  ],
  ['counts too low', 'two days of works', 'news in between', 'a single year', 'sales of tomorrow', 'a notice above'],
]);
