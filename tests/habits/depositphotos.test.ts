import { testHabits } from '../support/habits.ts';

await testHabits('depositphotos', [
  ['late sales', 'corrected amounts', 'withdrawn sales', 'renamed products', 'a new column', 'a review list that hangs'],
  [
    'counts that differ', 'files listed twice', 'files without a name', 'a slow start', 'a renewed session', 'long dates',
    'corrections in the afternoon',
  ],
  ['counts too high', 'two days closed', 'a wrong year', 'a consent dialog', 'renamed files', 'a day without details'],
  [
    'counts too low', 'a file without a number', 'a sale without an amount', 'a sale without a date', 'sales of tomorrow',
    'a sum below the table', 'files put back', 'blanks that hold words together',
  ],
  [
    'news in between', 'two days of works', 'files without details', 'nothing after the last page', 'titles like notices',
    'amounts before the currency',
  ],
]);
