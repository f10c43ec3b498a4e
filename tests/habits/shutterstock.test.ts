import { testHabits } from '../support/habits.ts';

await testHabits('shutterstock', [
  [
    'counts that differ', 'late sales', 'corrected amounts', 'withdrawn sales', 'changing adjustments',
    'a review list that hangs', 'an apology in data', 'another order', 'a video among photos', 'files without a name',
    'files listed twice', 'two cents more', 'sales for nothing', 'more than needed',
  ],
  [
    'counts too high', 'decimal commas', 'another column', 'a new product', 'quotes in names', 'refunds larger than sales',
    'a day that stays closed', 'news in between', 'the latest adjustments only', 'full pages',
  ],
  [
    'counts too low', 'two days of works', 'a slow start', 'a renewed session', 'a sale without an amount', 'a notice above',
    'a month that lags', 'empty months', 'no balance',
  ],
  ['a small account', 'no list before the first sale', 'a tab that no month has', 'months ahead of their days', 'lists that have moved'],
]);
