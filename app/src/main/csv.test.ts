/*
 * Pins down how CSV text is written and read: cells that look like formulas are defused, and
 * uneven input still yields rows keyed by their headings.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { createCsv, parseCsv } from './csv.ts';

test('a CSV file keeps values and runs nothing', () => {
  // The last two cells get an apostrophe because the pattern for plain numbers allows neither a
  // line break at the end nor an exponent.
  const cells = [
    [null, '""'], [2.5, '"2.5"'], [-3, '"-3"'], ['-12.5', '"-12.5"'], ['+12.5%', '"+12.5%"'], ['-3,0%', '"-3,0%"'],
    ['a "word", or two', '"a ""word"", or two"'],
    ['=SUM(A1)', `"'=SUM(A1)"`], [' \t@now', `"' \t@now"`], ['+5', `"'+5"`], ['-1\n', `"'-1\n"`], [-1e-7, `"'-1e-7"`],
  ];
  assert.equal(createCsv([cells.map(([value]) => value), ['end']]), `\ufeff${cells.map(([, text]) => text).join(',')}\r\n"end"`);
});

// In the fourth case the line with only a comma counts as empty, "1" is filled up with an empty
// cell, and the 3 is dropped.
for (const [what, text, rows] of [
  ['every kind of line end', 'a,b\n1,2\r\n3,4\r5,6', [['1', '2'], ['3', '4'], ['5', '6']]],
  ['quoted cells', 'a,b\n"1,\r\n2","say ""hi"""\nab"c,d"e,', [['1,\r\n2', 'say "hi"'], ['abc,de', '']]],
  ['a mark before the headings, and blanks around them', '\ufeff\ufeff"a" , b\n 1 ,2', [[' 1 ', '2']]],
  ['empty lines, and rows that are too short or too long', 'a,b\n\n,\n1\n1,2,3\n', [['1', ''], ['1', '2']]],
  ['headings alone', 'a,b', []],
] as const) {
  test(`a CSV file with ${what} is read`, () => {
    assert.deepEqual(parseCsv(text), { columns: ['a', 'b'], rows: rows.map(([a, b]) => ({ a, b })) });
  });
}

test('a CSV file that ends too early is not read', () => {
  assert.throws(() => parseCsv('a,b\n1,"2\n3,4'), { message: 'The file ends within a cell.' });
  assert.deepEqual(parseCsv(''), { columns: [], rows: [] });
  assert.deepEqual(parseCsv('a\tb\n1,5\t2', '\t').rows, [{ a: '1,5', b: '2' }]);
});
