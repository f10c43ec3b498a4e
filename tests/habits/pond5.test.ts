import { testHabits } from '../support/habits.ts';

await testHabits('pond5', [
  [
    'late sales', 'corrected amounts', 'corrections in the afternoon', 'withdrawn sales', 'renamed products',
    'page sizes before the years', 'a year of payouts only', 'files listed twice', 'files without a name', 'a lost month',
    'refunds larger than sales', 'a wrong year', 'a year without a statement', 'more than needed', 'lists that have moved',
  ],
  [
    'counts too high', 'two days closed', 'no sales yet', 'figures that never come', 'quotes in names',
    'a slow start', 'a renewed session', 'files without details', 'an address for people',
  ],
  [
    'counts too low', 'another order', 'news in between', 'a new year', 'a sale without an amount', 'sales of tomorrow',
    'a notice above', 'two days of works', 'files in review', 'no balance',
  ],
  ['a small account', 'no list before the first sale', 'empty years'],
]);
