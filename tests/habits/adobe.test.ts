import { testHabits } from '../support/habits.ts';

await testHabits('adobe', [
  [
    'counts that differ', 'late sales', 'corrected amounts', 'corrections in the afternoon', 'withdrawn sales',
    'renamed products', 'a sale without an amount', 'a payment to come', 'files listed twice', 'files without a name',
    'no years before the first sale', 'figures that never come', 'other names for values',
  ],
  [
    'counts too high', 'two days closed', 'no days before the first upload', 'a broken day', 'sales that are only counted',
    'a slow start', 'a renewed session', 'times in Tokyo', 'numbers as texts', 'a review list that hangs',
    'more than needed', 'a sale more', 'sales without a list',
  ],
  [
    'full pages', 'counts too low', 'times with an offset', 'files put back', 'renamed files', 'news in between',
    'two days of works', 'amounts before the currency', 'its last year only',
  ],
  ['a small account'],
]);
