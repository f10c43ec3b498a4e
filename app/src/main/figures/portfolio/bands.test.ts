/*
 * Pins the limits of the bands and the shortening of a card's rows to labels written out by hand,
 * so a changed limit or label in `bands.ts` has to be changed here, too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import {
  aspectRatio, frameRateBand, keywordBand, portfolioDurationBand, portfolioFileSizeBand, resolutionBand,
} from './bands.ts';
import { countRows } from './distributions.ts';

/**
 * Stands for a number that isn't known: a check like `!(bytes > 0)` catches NaN, where `bytes <=
 * 0` would let it through.
 */
const UNKNOWN = Number.NaN;

test('files fall into the bands that their numbers belong to', () => {
  // 6001 × 4000 can't be reduced, but its quotient 1.50025 is within 0.025 of 3:2; 2560 × 1080 is
  // 2.37 and near no common ratio. 3000 × 2160 is 4K by its short side alone.
  const bands: [string | null, string | null][] = [
    [aspectRatio(6000, 4000), '3:2'], [aspectRatio(6001, 4000), '3:2'], [aspectRatio(1080, 1920), '9:16'],
    [aspectRatio(4096, 2160), '17:9'], [aspectRatio(2560, 1080), 'Other'], [aspectRatio(700, 500), '7:5'],
    [aspectRatio(0, 500), null], [aspectRatio(UNKNOWN, 500), null],
    [resolutionBand(1080, 1920), 'HD · 1920 × 1080'], [resolutionBand(4096, 2160), 'True 4K · 4096 wide'],
    [resolutionBand(3000, 2160), '4K UHD · 3840 × 2160'], [resolutionBand(1280, 720), 'Below HD / other'],
    [resolutionBand(7680, 4320), '8K+'], [resolutionBand(1920, UNKNOWN), null],
    [portfolioFileSizeBand(5 * 2 ** 20), '5–20 MB'], [portfolioFileSizeBand(5 * 2 ** 20 - 1), '< 5 MB'],
    [portfolioFileSizeBand(0), null], [portfolioFileSizeBand(2 ** 30), '500+ MB'],
    [frameRateBand(23.976), '23.98 / 24 fps'], [frameRateBand(24.5), '25 fps'], [frameRateBand(30), '29.97 / 30 fps'],
    [frameRateBand(50), '50 / 60+ fps'],
    [portfolioDurationBand(10), '≤ 10 seconds'], [portfolioDurationBand(10.5), '11–30 seconds'],
    [portfolioDurationBand(60), '31–60 seconds'], [portfolioDurationBand(61), 'Over 60 seconds'],
    [keywordBand(0), '< 10'], [keywordBand(10), '10–20'], [keywordBand(75), '40–50'], [keywordBand(UNKNOWN), null],
  ];
  assert.deepEqual(bands.map(([band]) => band), bands.map(([, expected]) => expected));
});

test('a card has five rows at most, and its own labels stand before more frequent others', () => {
  const counts = new Map([['2:1', 9], ['Other', 8], ['4:3', 1], ['3:2', 2], ['7:5', 8], ['1:1', 1]]);
  // Six labels are one too many: behind the three with a place and '2:1', the last row sums up
  // '7:5' and the given 'Other', 8 + 8 = 16.
  assert.deepEqual(countRows(counts, ['3:2', '4:3', '1:1']).map(({ label, count }) => [label, count]), [
    ['3:2', 2], ['4:3', 1], ['1:1', 1], ['2:1', 9], ['Other', 16],
  ]);
});
