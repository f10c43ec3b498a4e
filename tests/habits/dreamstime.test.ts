import { testHabits } from '../support/habits.ts';

await testHabits('dreamstime', [
  [
    'counts that differ', 'late sales', 'corrected amounts', 'corrections in the afternoon', 'withdrawn sales',
    'renamed products', 'files listed twice', 'files without a name', 'search terms that come later',
    'a review list that hangs', 'sales of deleted files', 'files before their pages', 'more in review than shown',
    'a wrong year', 'more than needed',
  ],
  [
    'counts too high', 'two days closed', 'full pages', 'a consent dialog', 'renamed files',
    'a day without details', 'a slow start', 'a renewed session', 'a session renewed elsewhere', 'disabled files',
  ],
  [
    'counts too low', 'a file without a number', 'a sale without an amount', 'sales of tomorrow', 'titles like notices',
    'files put back', 'blanks that hold words together', 'news in between', 'two days of works', 'files without details',
    'amounts before the currency', 'a forbidden file', 'no balance',
  ],
  ['a small account', 'no list before the first sale'],
  ['full single pages', 'lists that have moved'],
]);
