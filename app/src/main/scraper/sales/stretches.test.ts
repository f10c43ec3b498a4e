import assert from 'node:assert/strict';
import { test } from 'node:test';

import type { DateRange, ReadStretch } from '../../database/records.ts';
import { findUnreadDays, findUnreadMonths, findUnreadYears } from './stretches.ts';

const span = { startDate: '2023-08-20', endDate: '2026-03-05' };
const asTexts = (ranges: DateRange[]): string[] => ranges.map(({ startDate, endDate }) => `${startDate} ${endDate}`);

const newestYear: ReadStretch = { startDate: '2025-03-04', endDate: '2026-03-03', readAt: '2026-03-03T22:00:00.000Z' };
const oldYear: ReadStretch = { startDate: '2023-09-01', endDate: '2024-08-31', readAt: '2026-03-03T22:40:00.000Z' };

test('after an interruption the rest is read, and the last days before it once more', () => {
  assert.deepEqual(asTexts(findUnreadDays(span, [])), ['2023-08-20 2026-03-05']);
  assert.deepEqual(asTexts(findUnreadDays(span, [newestYear, oldYear])), [
    '2023-08-20 2023-08-31', '2024-09-01 2025-03-03', '2026-02-24 2026-03-05',
  ]);
  // The next run has read the last days again: after that, only the week before this run is left to be read once more.
  const since: ReadStretch = { startDate: '2026-02-24', endDate: '2026-03-05', readAt: '2026-03-05T08:00:00.000Z' };
  assert.deepEqual(asTexts(findUnreadDays(span, [newestYear, oldYear, since])).at(-1), '2026-02-26 2026-03-05');
  const beforeSpan = { ...since, startDate: '2020-01-01', endDate: '2020-12-31' };
  assert.deepEqual(findUnreadDays(span, [beforeSpan]), [span]);
});

test('a month or a year that was not over when it was read is read again', () => {
  const year: ReadStretch = { startDate: '2025-01-01', endDate: '2025-12-31', readAt: '2025-12-20T08:00:00.000Z' };
  assert.deepEqual(asTexts(findUnreadYears({ ...span, startDate: '2024-06-01' }, [year])), [
    '2024-01-01 2024-12-31', '2025-01-01 2025-12-31', '2026-01-01 2026-12-31',
  ]);
  const readLater = { ...year, readAt: '2026-01-20T08:00:00.000Z' };
  const fromThatYear = findUnreadYears({ ...span, startDate: '2025-02-01' }, [readLater]);
  assert.deepEqual(asTexts(fromThatYear), ['2026-01-01 2026-12-31']);
  const february: ReadStretch = { startDate: '2024-02-01', endDate: '2024-02-29', readAt: '2026-03-01T08:00:00.000Z' };
  assert.deepEqual(asTexts(findUnreadMonths({ startDate: '2023-12-31', endDate: '2024-04-01' }, [february])), [
    '2023-12-01 2023-12-31', '2024-01-01 2024-01-31', '2024-03-01 2024-03-31', '2024-04-01 2024-04-30',
  ]);
});
