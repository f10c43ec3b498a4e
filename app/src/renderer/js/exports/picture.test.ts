/*
 * Tests pictures in a real page, since their colours, fonts and pixels come from the browser.
 * `openPicture` builds a small drawing styled by a sheet, copies it into a picture with a heading
 * and leaves that on `window`, where later `evaluate` calls find it. Some tests then read pixels
 * or the serialized text, others put their own chart into the page or follow the files and print
 * requests that reach the main process.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { importIntoPage, openShell, takeSavedFile } from '../../../../../tests/support/page.ts';

/** A page in the dark theme with a small drawing, whose looks come from style sheets, and a picture of it. */
async function openPicture() {
  // Filled by the answer below whenever the page asks for a print, so a test can read what was
  // sent.
  const requests: any[] = [];
  const { page, calls } = await openShell({
    storage: { 'pallorin.theme': 'dark' },
    answers: { exportPortfolioHealthPdf: request => { requests.push(request); return { canceled: false }; } },
  });
  await importIntoPage(page, import.meta.url, 'copyDrawing.ts', 'heading.ts', 'output.ts', 'picture.ts');
  await page.evaluate(async () => {
    const { copyDrawing, composePicture, drawHeading, placeDrawing, readBrandMark } = window as any;
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(`#drawing { opacity: 0.5; }
      #drawing .half { fill: color-mix(in srgb, #ff0000 50%, transparent); }
      #drawing .solid { fill: #00ff00; } #drawing .unseen { visibility: hidden; }
      #drawing text { fill: #ffffff; font-size: 40px; dominant-baseline: central; }`);
    document.adoptedStyleSheets = [sheet];
    // The unseen square and the one that ignores the pointer both cover the whole drawing, and
    // without a fill of their own they would be black. The colours expected below can only come
    // out if the copy paints neither.
    document.querySelector('main')!.innerHTML = `<svg id="drawing" viewBox="0 0 100 100" width="100" height="100">
      <pattern id="hatch" width="4" height="4" patternUnits="userSpaceOnUse"><path d="M0 0H4V4H0Z" fill="#0000ff"/></pattern>
      <g class="half"><rect width="50" height="50"/><rect class="solid" x="50" width="50" height="50"/></g>
      <rect y="50" width="50" height="50" fill="url(#hatch)"/>
      <rect class="unseen" width="100" height="100"/><text x="60" y="75">H</text>
      <g pointer-events="none"><rect width="100" height="100"/></g></svg>`;
    // The drawing starts 100 below the top, so its point (25, 25) is (25, 125) in the picture.
    const drawing = placeDrawing(copyDrawing(document.getElementById('drawing')), { x: 0, y: 100, width: 100, height: 100 });
    const title = 'A title that is far too long for the room beside the name of the program';
    // The subtitle has markup characters, which must be escaped, then a vertical tab and half of a
    // surrogate pair, which XML can't hold and which must vanish.
    const heading = drawHeading(600, title, 'All <time>\v\ud83d', await readBrandMark());
    (window as any).picture = composePicture(600, 200, [...heading, drawing]);
  });
  return { page, calls, requests };
}

/** The colours of points in the picture as it is on the canvas, twice as large; in tenths, since blending rounds. */
async function readColours(page: Page, points: [x: number, y: number][]) {
  return page.evaluate(async places => {
    const { picture, renderPicture } = window as any;
    const canvas = await renderPicture(picture, 2);
    // The canvas has two pixels for each unit, so (300, 190) is read at (600, 380). The fourth
    // value, the opacity, is left out.
    return places.map(([x, y]) => (
      [...canvas.getContext('2d').getImageData(x * 2, y * 2, 1, 1).data.slice(0, 3)].map(part => Math.round(part / 10)).join(' ')));
  }, points);
}

test('a picture looks like the drawing, without the page', async () => {
  const { page } = await openPicture();
  // One point of bare background, then one in each part of the drawing. The red has half its
  // strength from its fill and half of that from the drawing's opacity: 255 / 4 is about 64, and
  // with three quarters of the background it rounds to 7 tenths.
  const colours = await readColours(page, [[300, 190], [25, 125], [75, 125], [25, 175], [65, 175]]);
  // The dark theme's background, and on it, at half their strength: half a red, green, the blue pattern, a white letter.
  assert.deepEqual(colours, ['1 2 3', '7 2 2', '1 14 1', '1 1 14', '13 14 14']);
  const text = await page.evaluate(() => (window as any).serializePicture((window as any).picture));
  // The escaped subtitle must be followed at once by the next tag, which shows that the two bad
  // characters are gone.
  assert.match(text, /^<svg .*@font-face\{font-family:Inter;.*All &lt;time&gt;<.*<image href="data:image\/png/s);
  assert.doesNotMatch(text, /class=|unseen|pointer-events|color-mix/);
});

test('the letters of a drawing stand on the same line after any other picture', async () => {
  const { page } = await openPicture();
  await importIntoPage(page, import.meta.url, 'copyDrawing.ts', 'text.ts');
  const lines = await page.evaluate(() => [8, 80].map(size => {
    const { copyDrawing, measureText } = window as any;
    // Leaves a font of 8 or 80 pixels on the canvas context that all measuring shares. A canvas
    // ignores a font it can't parse and keeps the last one, so a faulty font for the letters would
    // give two different lines here.
    measureText('A title', size);
    return copyDrawing(document.getElementById('drawing')).querySelector('text').getAttribute('y');
  }));
  assert.equal(lines[0], lines[1]);
});

test('a main chart has the same shape in every picture, and the page is afterwards as it was', async () => {
  const { page } = await openPicture();
  await importIntoPage(page, import.meta.url, 'copyDrawing.ts', '../charts/size.ts');
  const result = await page.evaluate(() => {
    const { chartViewport, copyMainChart } = window as any;
    const main = document.querySelector('main')!;
    const sheet = new CSSStyleSheet();
    // The frame has to be taller than the window, or `main` could not scroll to 700 and the last
    // check would mean nothing.
    sheet.replaceSync('#frame.chart-frame { height: 2000px; }');
    document.adoptedStyleSheets = [sheet];
    main.innerHTML = '<div class="chart-frame" id="frame"><svg id="chart"></svg></div>';
    main.scrollTop = 700;
    const chart = document.getElementById('chart');
    chartViewport(chart);
    // Read after the chart has been sized for the page, so that it is the box the page must have
    // again after the copy.
    const before = chart!.getAttribute('viewBox');
    const copy = copyMainChart(chart, { width: 1560, height: 390 }, () => chartViewport(chart));
    return [copy.getAttribute('viewBox'), chart!.getAttribute('viewBox') === before, main.scrollTop];
  });
  assert.deepEqual(result, ['0 0 1560 390', true, 700]);
});

test('a long title leaves the program its place', async () => {
  const { page } = await openPicture();
  const [title, name] = await page.evaluate(() => {
    document.body.append((window as any).picture.svg);
    // Only direct children count, which leaves out the letter in the nested drawing: title,
    // subtitle and name, in this order.
    const texts = [...document.querySelectorAll('svg[width="600"] > text')];
    return [texts[0], texts[2]].map(text => text!.getBoundingClientRect().toJSON());
  });
  // With a width of 600 the logo starts at 600 - 235 = 365, and the title may be 365 - 44 - 20 =
  // 301 wide, so it ends by 345. The name starts at 365 + 34 × 1.27, about 408, which leaves more
  // than 40 between them.
  assert.ok(title.right < name.left - 40, `${title.right} is left of the logo before ${name.left}`);
});

test('pictures are saved as files, and a printed one brings its font into a page that may load none', async () => {
  const { page, calls, requests } = await openPicture();
  for (const [format, begin] of [['svg', '<svg '], ['png', '\x89PNG'], ['pdf', '%PDF-1.4']] as const) {
    await page.evaluate(async kind => {
      const { picture, saveImagePdf, savePicture } = window as any;
      await (kind === 'pdf' ? saveImagePdf(picture, 'sales') : savePicture(picture, kind, 'sales'));
    }, format);
    const { name, content } = await takeSavedFile(calls);
    assert.equal(name, `sales.${format}`);
    // As Latin-1, the first byte of a PNG stays the one character \x89.
    assert.ok(content.toString('latin1').startsWith(begin));
  }
  await page.evaluate(() => (window as any).printPicture((window as any).picture, 'goal-winter'));
  const [{ svg, ...rest }] = requests;
  assert.deepEqual(rest, {
    title: 'goal-winter', heading: 'A title that is far too long for the room beside the name of the program', width: 600, height: 200,
  });
  // A picture without breaks gives a single sheet. Its address is percent-encoded, so no quote or
  // angle bracket in it can end the attribute early.
  assert.match(svg, /^<svg [^>]*><image [^>]*href="data:image\/svg\+xml;charset=utf-8,%3Csvg[^"<>]*"\/><\/svg>$/);

  // A sheet for a width of 600 is floor(600 × 194 / 281) = 414 high. The content ends at 700, too
  // far for one, so the first sheet ends at 300, the last break within 414. The remaining 400 fit
  // on the second, which runs to 714 and leaves out the margin down to 1000.
  await page.evaluate(() => (window as any).printPicture({ ...(window as any).picture, height: 1000, breaks: [300, 500, 700] }, 'long'));
  // The picture's own viewBox is encoded within the address, so only those of the sheets match.
  const sheets = [...requests[1]!.svg.matchAll(/viewBox="([^"]*)"/g)].map(([, box]) => box);
  assert.deepEqual(sheets, ['0 0 600 300', '0 300 600 414'], 'sheets of 414 end where they may');
});
