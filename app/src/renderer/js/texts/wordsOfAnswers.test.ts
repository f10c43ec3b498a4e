import assert from 'node:assert/strict';
import { test } from 'node:test';

import { readLocaleFile } from '../../../main/common/translations.ts';

Object.assign(globalThis, { window: { api: {} }, document: { documentElement: { lang: 'de' } } });
const { appState } = await import('../shell/state.ts');
const { writeLabel } = await import('../pages/portfolio/texts.ts');
const { writeUploadPeriod } = await import('../pages/portfolio-trends/texts.ts');
const { writeLabel: writeStatsLabel } = await import('../pages/sales-stats/texts.ts');
const { compactMetric } = await import('../pages/sales/graph/formatting.ts');
appState.translations = readLocaleFile('de');

for (const [text, write] of [
  ['Nicht exklusiv', () => writeLabel('Non-exclusive')],
  ['≤ 10 Sekunden', () => writeLabel('≤ 10 seconds')],
  ['23,98 / 24 fps', () => writeLabel('23.98 / 24 fps')],
  ['29,97 fps', () => writeStatsLabel('29.97 fps')],
  ['2021 und älter', () => writeUploadPeriod('2021 & older')],
  ['2025 Q3', () => writeUploadPeriod('2025 Q3')],
  ['Nicht zuordenbare Einnahmen', () => writeUploadPeriod('Unattributed earnings')],
  ['10 $–49,99 $', () => writeStatsLabel('$10–$49.99')],
  ['50+ $', () => writeStatsLabel('$50+')],
  ['6,0k $', () => compactMetric('earnings', 6000)],
] as const) {
  test(`a German page writes the answers' English word as ${text}`, () => assert.equal(write().replaceAll('\u00a0', ' '), text));
}
