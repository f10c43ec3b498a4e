/*
 * Checks what a file earns by its age, and what the files of today will earn month by month.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DecayGroup } from '../../../shared/portfolioTrends.ts';
import { buildAgeProfile, buildExistingDecay } from './ageProfile.ts';

const early = { files: 50, downloads: 20, earnings: [0.5, 1.5, 0.8, 1, 1, 1] };
const decay = { eligible: true, points: [{ month: 3, value: 10 }, { month: 8, value: 60 }, { month: 20, value: 900 }] } as DecayGroup;

test('files are found in their first months and decay later', () => {
  const measured = buildAgeProfile(early, undefined)!;
  // The baseline is the mean of months 3 to 5, here 1. The 1.5 is capped at 1, and the 0.8 after
  // it is raised to 1.
  assert.deepEqual([measured.length, ...measured.slice(0, 7)], [61, 0.5, 1, 1, 1, 1, 1, 1]);
  const decaying = buildAgeProfile(early, decay)!;
  // The point of month 3 is too early to be used. 0.6 holds from month 8 to 19, and 900 percent is
  // cut to 2.
  assert.deepEqual([5, 6, 7, 8, 19, 20, 60].map(age => decaying[age]), [1, 1, 1, 0.6, 0.6, 2, 2]);
});

test('too few files or sales say nothing about the first months', () => {
  for (const fewer of [{ files: 49 }, { downloads: 19 }, { earnings: [1, 1, 1, 0, 0, 0] }]) {
    assert.equal(buildAgeProfile({ ...early, ...fewer }, undefined), null);
    assert.equal(buildAgeProfile({ ...early, ...fewer }, decay)![0], 1);
  }
});

test('what the portfolio will earn follows from the ages of its files', () => {
  const profile = [1, 0.5, ...Array(59).fill(0.25)];
  const kept = buildExistingDecay([1, 1, ...Array(59).fill(0)], profile);
  // 1 + 0.5 today, 0.5 + 0.25 in a month, 0.25 + 0.25 in two.
  assert.deepEqual([kept.length, ...kept.slice(0, 3)], [121, 1, 0.5, 0.5 / 1.5]);
  assert.deepEqual(new Set(buildExistingDecay(Array(61).fill(0), profile)), new Set([1]));
  assert.deepEqual(new Set(buildExistingDecay([3, ...Array(60).fill(0)], null)), new Set([1]));
});
