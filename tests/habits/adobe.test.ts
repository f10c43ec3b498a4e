import { testHabits } from '../support/habits.ts';

await testHabits('adobe', [
  [
    'late sales', 'corrected amounts', 'corrections in the afternoon', 'withdrawn sales', 'renamed products',
    'a sale without an amount', 'a payment to come', 'a review list that hangs',
  ],
  [
    'counts that differ', 'files listed twice', 'files without a name', 'a slow start', 'a renewed session',
    'no years before the first sale', 'times in Tokyo',
  ],
  ['counts too high', 'two days closed', 'no days before the first upload', 'a broken day', 'sales that are only counted'],
  ['counts too low', 'a sale more', 'times with an offset', 'files put back', 'renamed files'],
  [
    'news in between', 'two days of works', 'figures that never come', 'numbers as texts', 'amounts before the currency',
    'its last year only',
  ],
]);
