import type { Locator, Page } from 'playwright-core';
import { launchDemo } from '../tests/support/demo.ts';
import { findQuantile, median, printTable } from './measuring.ts';

const ROUNDS = 7;
const FRAMES = 120;
const SLOW_FRAME_MS = 33;
/** Across a chart and back to its left edge. */
const STEPS = 60;
const SETTLED_MS = 500;

const demo = await launchDemo();
try {
  await measure(await demo.getPage('renderer/index.html'));
} finally {
  await demo.end();
}
process.exit();

/** What people feel. The demo's portfolio is at six agencies, with all that it has sold in years. */
async function measure(page: Page): Promise<void> {
  const names = await page.locator('.sidebar-item[data-page]').evaluateAll(entries => (
    entries.map(entry => (entry as HTMLElement).dataset.page!)));
  const clicks = new Map(names.map(name => [name, [] as number[]]));
  // The first round opens each page for the first time.
  for (let round = 0; round <= ROUNDS; round += 1) {
    for (const name of names) {
      const ms = await page.evaluate(showPage, name);
      if (round > 0) clicks.get(name)!.push(ms);
      await page.waitForTimeout(round > 0 ? 0 : SETTLED_MS);
    }
  }
  const again = await page.evaluate(showPage, names.at(-1)!);
  console.log(`From the click to the drawn page, medians of ${ROUNDS}. For a page that is shown already: ${again.toFixed(0)} ms\n`);
  printTable([
    ['', 'median', 'slowest'],
    ...[...clicks].map(([name, times]) => (
      [name, ...[median(times), findQuantile(times, 0.99)].map(ms => `${ms.toFixed(0)} ms`)])),
  ]);

  console.log(`\nFrames over ${SLOW_FRAME_MS} ms, of ${FRAMES}, while the pointer crosses a chart, and where nothing follows it\n`);
  const lines = [['', 'chart', 'nothing']];
  for (const name of names) {
    await page.evaluate(showPage, name);
    await page.waitForTimeout(SETTLED_MS);
    for (const chart of await page.locator('.page.active svg:has(+ .chart-reader:not([hidden]))').all()) {
      if (!await chart.isVisible()) continue;
      const slow = await countSlowFrames(page, chart);
      const slowAnyway = await countSlowFrames(page, page.locator('#sidebar-brand-icon'));
      lines.push([`${name}, ${await chart.getAttribute('id')}`, String(slow), String(slowAnyway)]);
    }
  }
  printTable(lines);
}

/** Runs in the page. */
async function showPage(name: string): Promise<number> {
  const startedAt = performance.now();
  document.querySelector<HTMLElement>(`.sidebar-item[data-page="${name}"]`)!.click();
  // The message arrives when the frame has been drawn.
  await new Promise(settle => requestAnimationFrame(() => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = settle;
    port2.postMessage(null);
  }));
  return performance.now() - startedAt;
}

async function countSlowFrames(page: Page, element: Locator): Promise<number> {
  await element.scrollIntoViewIfNeeded();
  const { x, y, width, height } = (await element.boundingBox())!;
  let isMeasured = false;
  const reading = page.evaluate(readFrames, FRAMES).finally(() => { isMeasured = true; });
  for (let step = 0; !isMeasured; step += 1) {
    await page.mouse.move(x + (width * (step % STEPS)) / STEPS, y + height / 2);
  }
  const times = await reading;
  return times.filter((time, index) => index > 0 && time - times[index - 1]! > SLOW_FRAME_MS).length;
}

/** Runs in the page. */
async function readFrames(count: number): Promise<number[]> {
  const times: number[] = [];
  while (times.length <= count) times.push(await new Promise(settle => requestAnimationFrame(settle)));
  return times;
}
