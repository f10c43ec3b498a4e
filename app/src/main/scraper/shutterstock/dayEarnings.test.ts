import assert from 'node:assert/strict';
import { test } from 'node:test';

import { isStored } from './dayEarnings.ts';
import { readMonthlyRows } from './earningsPage.ts';
import { MONTHLY_COLUMNS } from './earningsRecords.ts';

test('a day on which a single cent was paid is not stored before that cent is', () => {
  const values: Record<string, string> = { date: '3/5/2026', contributorFund: '$0.01' };
  const [row] = readMonthlyRows([MONTHLY_COLUMNS.map(column => values[column] ?? '-')]);
  assert.equal(isStored(row!, []), false);
  assert.equal(isStored(row!, [{ license: 'contributor_fund', count: 1, earnings: 0.01 }]), true);
});
