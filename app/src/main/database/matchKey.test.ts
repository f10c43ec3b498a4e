import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMatchKey, findRepeatedNames, type MatchRow } from './matchKey.ts';

test('a name joins the items of different agencies only while no agency has it twice', () => {
  const repeated = findRepeatedNames([
    ['adobe', '10', null, '1.jpg'],
    ['adobe', '11', null, '1.jpg'],
    ['pond5', 'ABC7', null, '1.JPG'],
    ['adobe', '12', null, 'Beach.jpg'],
    ['shutterstock', '5', null, 'beach.jpg'],
    ['getty', 'c1', '77', 'same-item.jpg'],
    ['getty', 'c2', '77', 'same-item.jpg'],
    ['getty', 'c3', '', 'without-id.jpg'],
    ['getty', 'c4', '78', 'without-id.jpg'],
    ['getty', 'c5', null, ' '],
    ['getty', 'c6', null, ' '],
  ].map(([agency_id, source_id, asset_id, original_filename]) =>
    ({ agency_id, source_id, asset_id, original_filename })));
  assert.deepEqual(repeated, new Set(['1.jpg']));

  const matchKey = createMatchKey(repeated);
  const cases: [MatchRow, string | null][] = [
    [{ agency_id: 'adobe', source_id: '10', original_filename: '1.jpg' }, 'item:adobe:10'],
    [{ agency_id: 'pond5', source_id: 'ABC7', original_filename: '1.JPG' }, 'item:pond5:abc7'],
    [{ agency_id: 'adobe', asset_id: null, original_filename: '1.jpg' }, 'name:adobe:1.jpg'],
    [{ agency_id: 'adobe', asset_id: ' ', source_id: '10', original_filename: '1.jpg' }, 'name:adobe:1.jpg'],
    [{ original_filename: '1.jpg' }, '1.jpg'],
    [{ agency_id: 'adobe', source_id: '12', original_filename: 'Beach.jpg' }, 'beach.jpg'],
    [{ agency_id: 'adobe', source_id: '12', original_filename: ' ' }, null],
  ];
  for (const [row, key] of cases) assert.equal(matchKey(row), key);
});
