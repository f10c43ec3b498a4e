import assert from 'node:assert/strict';
import { test } from 'node:test';

import { createCsv, parseCsv } from './csv.ts';

test('a CSV file keeps values and runs nothing', () => {
  const cells = [
    [null, '""'], [2.5, '"2.5"'], [-3, '"-3"'], ['-12.5', '"-12.5"'], ['+12.5%', '"+12.5%"'], ['-3,0%', '"-3,0%"'],
    ['a "word", or two', '"a ""word"", or two"'],
    ['=SUM(A1)', `"'=SUM(A1)"`], [' \t@now', `"' \t@now"`], ['+5', `"'+5"`], ['-1\n', `"'-1\n"`], [-1e-7, `"'-1e-7"`],
  ];
  assert.equal(createCsv([cells.map(([value]) => value), ['end']]), `\ufeff${cells.map(([, text]) => text).join(',')}\r\n"end"`);
});

for (const [what, text, rows] of [
  ['every kind of line end', 'a,b\n1,2\r\n3,4\r5,6', [['1', '2'], ['3', '4'], ['5', '6']]],
  ['quoted cells', 'a,b\n"1,\r\n2","say ""hi"""\nab"c,d"e,', [['1,\r\n2', 'say "hi"'], ['abc,de', '']]],
  ['a mark before the headings, and blanks around them', '\ufeff\ufeff"a" , b\n 1 ,2', [[' 1 ', '2']]],
  ['empty lines, and rows that are too short or too long', 'a,b\n\n,\n1\n1,2,3\n', [['1', ''], ['1', '2']]],
  ['quotes that are none', 'a,b\n6" nail,1\n7" nail,2', [['6" nail', '1'], ['7" nail', '2']]],
  ['headings alone', 'a,b', []],
] as const) {
  test(`a CSV file with ${what} is read`, () => {
    assert.deepEqual(parseCsv(text), { columns: ['a', 'b'], rows: rows.map(([a, b]) => ({ a, b })), isCut: false });
  });
}

test('a CSV file that was cut off within a cell says so, and loses no row', () => {
  assert.deepEqual(parseCsv('a,b\n1,"2\n3,4'), {
    columns: ['a', 'b'], rows: [{ a: '1', b: '"2' }, { a: '3', b: '4' }], isCut: true,
  });
  assert.deepEqual(parseCsv(''), { columns: [], rows: [], isCut: false });
  assert.deepEqual(parseCsv('a\tb\n1,5\t2', '\t').rows, [{ a: '1,5', b: '2' }]);
});
