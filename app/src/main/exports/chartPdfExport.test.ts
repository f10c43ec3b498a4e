/*
 * Prints small SVG charts to real PDF files and looks into their bytes, then checks how titles
 * become file names and which input is refused. The tests share a fixed time and a temporary user
 * data folder, which is set before the first of them is registered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { setUserDataFolder } from '../../platform/userData.ts';
import { createTestFolder } from '../database/assetDb/testDatabase.ts';
import { createChartFile, createFileName } from './chartPdfExport.ts';

/**
 * Late in the UTC evening, so that a name built from local time would show 19 March in zones east
 * of UTC.
 */
const NOW = new Date('2026-03-18T23:30:00Z');

function createChart(height: number): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" width="1440" height="${height}" viewBox="0 0 1440 ${height}"><text y="20">ü</text></svg>`;
}

setUserDataFolder(createTestFolder());

test('a chart is printed at the width of the sheet, and a high one on several sheets', async () => {
  // The sheet leaves 281 by 194 mm inside its margins. At that width 760 units become about 148
  // mm, and 2600 become about 507 mm, which takes three sheets.
  const pages = await Promise.all([760, 2600].map(async height => {
    const request = { svg: createChart(height), title: ' Café & -Ziele', heading: 'Goal <1>', width: 1440, height };
    const { name, content } = await createChartFile(request, NOW);
    assert.equal(name, 'caf-ziele-2026-03-18.pdf');
    const text = (content as Buffer).toString('latin1');
    assert.ok(text.includes('/Title (Goal <1>)'));
    // The word boundary keeps the `/Type /Pages` node of the PDF from being counted as a page.
    return text.match(/\/Type \/Page\b/g)!.length;
  }));
  assert.deepEqual(pages, [1, 3]);
});

// The cut to 90 characters comes after hyphens are trimmed, so 89 letters and a hyphen keep that
// hyphen.
for (const [title, stem] of [
  [undefined, 'portfolio-trends'], ['', 'portfolio-trends'], ['Ä!', 'portfolio-trends'],
  [`${'a'.repeat(89)} b`, `${'a'.repeat(89)}-`], ['../x', 'x'],
] as const) {
  test(`the title "${title}" names the file "${stem}"`, () => {
    assert.equal(createFileName(title, NOW), `${stem}-2026-03-18.pdf`);
  });
}

test('only a picture is printed, up to a limit', async () => {
  for (const svg of [undefined, ' <svg/>', '<?xml version="1.0"?><svg/>', '<svg/>'.padEnd(8_000_001)]) {
    await assert.rejects(createChartFile({ svg }, NOW), { message: 'Invalid portfolio trends chart export.' });
  }
  // Exactly 8,000,000 characters still pass. The unusable width becomes 1400 and the negative
  // height is raised to 240.
  assert.ok((await createChartFile({ svg: createChart(1).padEnd(8_000_000), width: 'wide', height: -5 }, NOW)).content.length > 0);
});
