import { testHabits } from '../support/habits.ts';

await testHabits('getty', [
  [
    'counts that differ', 'files listed twice', 'files without a name', 'an apology for statements', 'all batches fail',
    'contracts apart', 'other invoice numbers', 'withdrawn royalties', 'renamed products', 'a closed portfolio',
    'a total below', 'refunds larger than sales', 'quotes in names', 'more than needed',
  ],
  [
    'counts too high', 'two days closed', 'a month in the archive', 'some apologies', 'half a batch', 'young batches only',
    'a notice above', 'a slow start', 'a renewed session', 'four apologies', 'a guarded portfolio',
    'apologies for a contract', 'a renamed portfolio',
  ],
  [
    'counts too low', 'two days of works', 'news in between', 'an hour of apologies', 'an apology in data',
    'two batches that fail', 'another order', 'no contract to choose', 'a week without November',
    'pages for a country', 'no month to choose',
  ],
  ['a small account', 'a renamed portfolio', 'an account page in trouble'],
  ['a short session', 'lists that have moved'],
]);
