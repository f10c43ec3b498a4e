import type { Locator, Page } from 'playwright-core';
import { launchDemo } from '../tests/support/demo.ts';
import { findQuantile, median, printTable } from './measuring.ts';

const ROUNDS = 7;
const FRAMES = 120;
const SLOW_FRAME_MS = 33;
/** How many steps the pointer makes across a chart and back to its left edge. */
const STEPS = 60;
const SETTLED_MS = 500;
/** A chart that tells of fewer has not followed the pointer. */
const LEAST_PLACES = 3;

const demo = await launchDemo();
try {
  await measure(await demo.getPage('renderer/index.html'));
} finally {
  await demo.end();
}
process.exit();

/** Measures how soon a clicked page is drawn and how charts follow the pointer, with years of sales at six agencies. */
async function measure(page: Page): Promise<void> {
  const names = await page.locator('.sidebar-item[data-page]').evaluateAll(entries => (
    entries.map(entry => (entry as HTMLElement).dataset.page!)));
  const clicks = new Map(names.map(name => [name, [] as number[]]));
  // The first round opens each page for the first time.
  for (let round = 0; round <= ROUNDS; round += 1) {
    for (const name of names) {
      const ms = await clickEntry(page, name);
      if (round > 0) clicks.get(name)!.push(ms);
      await page.waitForTimeout(round > 0 ? 0 : SETTLED_MS);
    }
  }
  const again = await clickEntry(page, names.at(-1)!);
  console.log(`From the click to the drawn page, medians of ${ROUNDS}. For a page that is shown already: ${again.toFixed(0)} ms\n`);
  printTable([
    ['', 'median', 'slowest'],
    ...[...clicks].map(([name, times]) => (
      [name, ...[median(times), findQuantile(times, 0.99)].map(ms => `${ms.toFixed(0)} ms`)])),
  ]);

  console.log(`\nFrames over ${SLOW_FRAME_MS} ms, of ${FRAMES}, while the pointer crosses a chart, and where nothing follows it\n`);
  const lines = [['', 'chart', 'nothing']];
  for (const name of names) {
    await clickEntry(page, name);
    await page.waitForTimeout(SETTLED_MS);
    for (const chart of await page.locator('.page.active svg:has(+ .chart-reader:not([hidden]))').all()) {
      if (!await chart.isVisible()) continue;
      const label = `${name}, ${await chart.getAttribute('id')}`;
      const { slow, places } = await cross(page, chart);
      if (places < LEAST_PLACES) throw new Error(`${label}: the chart does not follow the pointer.`);
      const anyway = await cross(page, page.locator('#sidebar-brand-icon'));
      lines.push([label, String(slow), String(anyway.slow)]);
    }
  }
  printTable(lines);
}

/** With the mouse, as people do: a click that comes from a script counts as one of the keyboard. */
async function clickEntry(page: Page, name: string): Promise<number> {
  const drawing = page.evaluate(measureClick);
  await page.locator(`.sidebar-item[data-page="${name}"]`).click();
  return drawing;
}

/** Runs in the page. */
async function measureClick(): Promise<number> {
  await new Promise(settle => document.addEventListener('click', settle, { capture: true, once: true }));
  const startedAt = performance.now();
  // The message arrives when the frame has been drawn.
  await new Promise(settle => requestAnimationFrame(() => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = settle;
    port2.postMessage(null);
  }));
  return performance.now() - startedAt;
}

/** Moves the pointer across an element. Answers the slow frames, and how many places a chart there has told of. */
async function cross(page: Page, element: Locator): Promise<{ slow: number; places: number }> {
  await element.scrollIntoViewIfNeeded();
  const { x, y, width, height } = (await element.boundingBox())!;
  let isMeasured = false;
  const reading = page.evaluate(readFrames, FRAMES).finally(() => { isMeasured = true; });
  for (let step = 0; !isMeasured; step += 1) {
    await page.mouse.move(x + (width * (step % STEPS)) / STEPS, y + height / 2);
  }
  const frames = await reading;
  return {
    slow: frames.filter(({ time }, index) => index > 0 && time - frames[index - 1]!.time > SLOW_FRAME_MS).length,
    places: new Set(frames.flatMap(({ place }) => place ?? [])).size,
  };
}

/** Runs in the page. */
async function readFrames(count: number): Promise<{ time: number; place: string | null }[]> {
  const frames: { time: number; place: string | null }[] = [];
  while (frames.length <= count) {
    const time = await new Promise<number>(settle => requestAnimationFrame(settle));
    frames.push({ time, place: document.querySelector('svg:hover + .chart-reader')?.ariaValueText ?? null });
  }
  return frames;
}
