import { testHabits } from '../support/habits.ts';

await testHabits('adobe', [
  ['refused answers'],
  [
    'counts that differ', 'late sales', 'corrected amounts', 'corrections in the afternoon', 'withdrawn sales',
    'renamed products', 'a payment to come', 'payments in złoty', 'files listed twice', 'files without a name',
    'no years before the first sale', 'figures that never come', 'other names for values', 'sales without a list',
  ],
  [
    'counts too high', 'two days closed', 'sales that are only counted', 'a broken day', 'no days before the first upload',
    'a slow start', 'a renewed session', 'times in Tokyo', 'numbers as texts', 'a review list that hangs',
    'more than needed', 'a sale more', 'a sale without an amount', 'half of the sales',
  ],
  [
    'full pages', 'counts too low', 'times with an offset', 'files put back', 'renamed files', 'news in between',
    'a session renewed elsewhere', 'two days of works', 'amounts before the currency', 'its last year only',
  ],
  ['a small account', 'no list before the first sale', 'uploads counted as files'],
  ['busy days without times', 'payments asked for late', 'no balance'],
  ['lists that have moved'],
]);
