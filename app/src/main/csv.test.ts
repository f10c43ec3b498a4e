import assert from 'node:assert/strict';
import { test } from 'node:test';

import { createCsv } from './csv.ts';

test('a CSV file keeps values and runs nothing', () => {
  const cells = [
    [null, '""'], [2.5, '"2.5"'], [-3, '"-3"'], ['-12.5', '"-12.5"'], ['+12.5%', '"+12.5%"'], ['-3,0%', '"-3,0%"'],
    ['a "word", or two', '"a ""word"", or two"'],
    ['=SUM(A1)', `"'=SUM(A1)"`], [' \t@now', `"' \t@now"`], ['+5', `"'+5"`], ['-1\n', `"'-1\n"`], [-1e-7, `"'-1e-7"`],
  ];
  assert.equal(createCsv([cells.map(([value]) => value), ['end']]), `\ufeff${cells.map(([, text]) => text).join(',')}\r\n"end"`);
});
