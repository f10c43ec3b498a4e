import { testHabits } from '../support/habits.ts';

await testHabits('dreamstime', [
  [
    'late sales', 'corrected amounts', 'withdrawn sales', 'renamed products', 'search terms that come later',
    'a review list that hangs',
  ],
  [
    'counts that differ', 'files listed twice', 'files without a name', 'a slow start', 'a renewed session',
    'corrections in the afternoon',
  ],
  [
    'counts too high', 'two days closed', 'a wrong year', 'no page numbers', 'a consent dialog', 'renamed files',
    'a day without details',
  ],
  [
    'counts too low', 'a file without a number', 'a sale without an amount', 'sales of tomorrow', 'titles like notices',
    'files put back', 'blanks that hold words together',
  ],
  [
    'news in between', 'two days of works', 'files without details', 'sales of deleted files', 'amounts before the currency',
  ],
]);
