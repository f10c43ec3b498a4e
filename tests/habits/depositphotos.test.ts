import { testHabits } from '../support/habits.ts';

await testHabits('depositphotos', [
  ['late sales', 'corrected amounts', 'withdrawn sales', 'renamed products', 'a new column', 'a review list that hangs'],
  ['counts that differ', 'files listed twice', 'files without a name', 'a slow start', 'a renewed session', 'long dates'],
  ['counts too high', 'two days closed', 'a wrong year'],
  ['counts too low', 'a file without a number', 'a sale without an amount', 'sales of tomorrow'],
  ['news in between', 'two days of works', 'files without details'],
]);
