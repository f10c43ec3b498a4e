import { testHabits } from '../support/habits.ts';

await testHabits('shutterstock', [
  ['late sales', 'corrected amounts', 'withdrawn sales', 'changing adjustments', 'a review list that hangs'],
  ['counts that differ', 'files listed twice', 'a slow start', 'a renewed session', 'a day that stays closed'],
  ['counts too high', 'two days closed', 'a new product', 'two cents more'],
  ['counts too low', 'two days of works', 'news in between', 'a sale without an amount'],
]);
