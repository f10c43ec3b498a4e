import assert from 'node:assert/strict';
import { test } from 'node:test';

import { readLocaleFile } from '../../../main/common/translations.ts';
import type { Language } from '../../../shared/application.ts';
import type { AgencyValues, DashboardAgency, DashboardData } from '../../../shared/dashboard.ts';
import { PERIODS, describeAge, describeFigures, formatMoney } from './card.ts';

const [today, week] = PERIODS;
const texts = {
  language: 'en', strings: { downloadsCount: '{count} downloads', downloadsOne: '{count} download' },
} as const;

function agency(id: string, values: Partial<AgencyValues>, changes: Partial<DashboardAgency> = {}): DashboardAgency {
  return { id, name: `${id} site`, enabled: true, values, ...changes } as DashboardAgency;
}

for (const [amount, language, written] of [
  [10_000, 'en', '$10,000.00'],
  [10_000.01, 'en', '$10K'],
  [12_345.67, 'en', '$12.3K'],
  [-12_345.67, 'en', '-$12.3K'],
  [-0.001, 'en', '$0.00'],
  [1234.5, 'de', '1.234,50 $'],
  [12_345.67, 'de', '12.346 $'],
  [1_234_567, 'de', '1,2 Mio. $'],
  [1234.5, 'es', '$1.234,50'],
] as const) {
  test(`${amount} dollars are written as ${written} in "${language}"`, () =>
    assert.equal(formatMoney(amount, 'USD', language).replaceAll('\u00a0', ' '), written));
}

test('an agency that is switched off counts in the total only', () => {
  const data = {
    currency: 'USD',
    totals: { today: 30, week: 75.5 },
    agencies: [
      agency('adobe', { today: 10, todayDownloads: 1200, week: 50, weekDownloads: 1 }),
      agency('getty', { today: 20, todayDownloads: 7 }, { enabled: false }),
      agency('pond5', {}, { name: '' }),
    ],
  } as DashboardData;
  assert.deepEqual(describeFigures(data, texts, today), {
    total: '$30.00',
    downloads: '1,200 downloads',
    rows: [
      { colorKey: 'adobe', name: 'adobe site', earnings: '$10.00', downloads: '1,200' },
      { colorKey: 'pond5', name: 'pond5', earnings: '$0.00', downloads: '0' },
    ],
  });
  const { total, downloads, rows } = describeFigures(data, texts, week);
  assert.deepEqual([total, downloads, rows[0]!.earnings], ['$75.50', '1 download', '$50.00']);
});

test('the colour follows the id, and the name only where there is none', () => {
  const agencies = [agency('', {}, { name: 'Adobe Stock' }), agency('Pond-5', {}), agency('', {}, { name: '' })];
  const { rows } = describeFigures({ currency: 'USD', totals: {}, agencies } as unknown as DashboardData, texts, today);
  assert.deepEqual(rows.map(({ colorKey }) => colorKey), ['adobestock', 'pond5', 'unknown']);
});

test('the card says how old its figures are', () => {
  const now = Date.parse('2026-03-05T12:00:00Z');
  const describe = (language: Language, ...updates: string[]) => describeAge(
    { agencies: updates.map(lastUpdate => agency('adobe', {}, { lastUpdate })) } as DashboardData,
    { language, strings: readLocaleFile(language).widget as Record<string, string> }, now);
  assert.equal(describe('en', '2026-03-05T11:59:10Z', '2026-03-01T08:00:00Z'), 'Updated just now');
  assert.equal(describe('en', 'never', '2026-03-05T08:59:00Z'), 'Updated 3 hr ago');
  assert.equal(describe('de', '2026-03-01T08:00:00Z'), 'Aktualisiert vor 4 Tagen');
  assert.equal(describe('en', 'never'), '');
});
