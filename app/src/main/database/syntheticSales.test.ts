/*
 * Checks which payment, if any, a stored sale row is taken for. The table below pairs a row with a
 * key of `PRESENTATIONS`, or with null for the sale of an item, and the loop at the end turns each
 * pair into a test of its own. The rows need no database, as the tested function works on plain
 * fields.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getSyntheticSalePresentation, PRESENTATIONS, type SyntheticSaleRow } from './syntheticSales.ts';

/**
 * A first id that is not blank and lacks the leading `__` makes a row an item sale, whose titles
 * are then ignored. So the photo with id `5` gives null: of its sale record just `license`, here
 * `standard`, is looked at. The Pond5 row with the same id still matches through `receipt_type`.
 */
const cases: [string, SyntheticSaleRow, keyof typeof PRESENTATIONS | null][] = [
  ['a Getty Connect id', { agency_id: 'getty', asset_id: '__getty_connect_video__' }, 'gettyConnectVideo'],
  ['a Getty Connect id at another agency', { agency_id: 'adobe', asset_id: '__getty_connect_video__' }, null],
  ['a Getty Connect title', { agency_id: 'getty', title: 'GETTY connect — photo' }, 'gettyConnectPhoto'],
  ['a Getty Connect title with a hyphen', { agency_id: 'getty', title: 'Getty Connect - Photo' }, null],
  [
    'a Getty Connect row that names a fund',
    { agencyId: 'Getty', asset_id: '__getty_connect_photo__', raw_json: 'contributor fund' },
    'gettyConnectPhoto',
  ],
  [
    'an Adobe licensing payment',
    { agency_id: 'adobe', product_type: 'Content Licensing Payment' },
    'adobeContentLicensing',
  ],
  ['a Pond5 oneoff', { agency_id: 'pond5', raw_json: '{"type":"oneoff"}' }, 'pond5Oneoff'],
  ['a longer word at Pond5', { agency_id: 'pond5', title: 'oneoffer' }, null],
  ['a oneoff elsewhere', { agency_id: 'dreamstime', title: 'oneoff' }, null],
  [
    'a Shutterstock subscription id',
    { agency_id: 'shutterstock', asset_id: '__shutterstock_unlimited_subscription_videos__' },
    'unlimited',
  ],
  ['data licensing', { agency_id: 'dreamstime', license_type: 'Data Licensing' }, 'aiTraining'],
  ['a fund and a free collection', { title: 'free collection, contributor fund' }, 'aiTraining'],
  ['an ordinary sale', { agency_id: 'adobe', asset_id: '5', title: 'Beach' }, null],
  [
    'the sale of a photo about AI training',
    {
      agency_id: 'adobe',
      asset_id: '5',
      title: 'AI training course',
      earnings_raw_json: '{"title":"AI training course","license":"standard"}',
      asset_raw_json: '{"keywords":["data licensing"]}',
    },
    null,
  ],
  [
    'a payout tied to an item by its sale record',
    { agency_id: 'pond5', asset_id: '5', title: 'AI training course', raw_json: '{"receipt_type":"oneoff"}' },
    'pond5Oneoff',
  ],
];

for (const [description, row, entry] of cases) {
  test(`${description} is ${entry ?? 'no payout'}`, () => {
    // Strict equality asks for the very object in `PRESENTATIONS`, so a copy would fail, and for
    // null rather than undefined where nothing matches.
    assert.equal(getSyntheticSalePresentation(row), entry && PRESENTATIONS[entry]);
  });
}
