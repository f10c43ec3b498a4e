import { testHabits } from '../support/habits.ts';

await testHabits('depositphotos', [
  [
    'counts that differ', 'late sales', 'corrected amounts', 'corrections in the afternoon', 'withdrawn sales',
    'renamed products', 'a new column', 'files listed twice', 'files without a name', 'long dates',
    'a review list that hangs', 'more than needed', 'lists that have moved',
  ],
  [
    'counts too high', 'two days closed', 'a wrong year', 'a consent dialog', 'renamed files', 'a day without details',
    'a slow start', 'a renewed session', 'titles like notices', 'nothing after the last page', 'amounts before the currency',
    'a sale without a date',
  ],
  [
    'full pages', 'counts too low', 'a file without a number', 'a sale without an amount', 'sales of tomorrow',
    'a sum below the table', 'files put back', 'blanks that hold words together', 'news in between', 'two days of works',
    'files without details', 'taxes with a minus', 'no balance',
  ],
  ['a small account', 'no list before the first sale', 'lists that have moved'],
]);
