import { testHabits } from '../support/habits.ts';

await testHabits('getty', [
  [
    'an apology for statements', 'all batches fail', 'contracts apart', 'other invoice numbers', 'withdrawn royalties',
    'renamed products', 'a closed portfolio', 'a total below', 'files without a name',
  ],
  [
    'counts that differ', 'files listed twice', 'four apologies', 'two batches that fail', 'a guarded portfolio',
    'a slow start', 'a renewed session', 'another order', 'refunds larger than sales', 'quotes in names',
    'apologies for a contract',
  ],
  [
    'counts too high', 'two days closed', 'a month in the archive', 'some apologies', 'half a batch', 'young batches only',
    'a notice above',
  ],
  ['counts too low', 'two days of works', 'news in between', 'an hour of apologies', 'an apology in data'],
]);
