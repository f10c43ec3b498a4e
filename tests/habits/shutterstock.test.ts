import { testHabits } from '../support/habits.ts';

await testHabits('shutterstock', [
  [
    'late sales', 'corrected amounts', 'withdrawn sales', 'changing adjustments', 'a review list that hangs',
    'an apology in data', 'another order', 'empty months',
  ],
  [
    'counts that differ', 'files listed twice', 'a slow start', 'a renewed session', 'a day that stays closed',
    'a video among photos', 'files without a name', 'the latest adjustments only',
  ],
  [
    'counts too high', 'decimal commas', 'another column', 'a new product', 'two cents more', 'quotes in names',
    'refunds larger than sales',
  ],
  [
    'counts too low', 'two days of works', 'news in between', 'a sale without an amount', 'a notice above',
    'a month that lags', 'sales for nothing',
  ],
]);
