/*
 * Checks charts and their legend in a browser page, through the keyboard and through changes of
 * width. Each test opens a page of its own with the same chart, so no focus, width or hidden
 * series carries over. What is compared is what a user gets: accessible values, tooltip text,
 * visible labels and pressed states.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { importIntoPage, openShell } from '../../../../../tests/support/page.ts';

/** A page with a chart of three months and two series, 600 units wide. */
async function openChart() {
  const { page } = await openShell();
  await importIntoPage(page, import.meta.url, 'chart.ts', 'drawing.ts', 'layout.ts', 'legend.ts');
  await page.evaluate(() => {
    const { createChart, drawGrid, drawLabels, drawLine, placeColumns, placeMark } = window as any;
    document.querySelector('main')!.innerHTML = `
      <div class="chart-fit" id="frame"><svg id="chart" viewBox="0 0 600 200" role="img" aria-label="Sales"></svg>
        <div class="tooltip" id="chart-tip" hidden></div></div>`;
    const plot = { left: 60, right: 580, top: 10, bottom: 160 };
    const months = ['January 2026', 'February 2026', 'March 2026'];
    const columns = placeColumns(3, plot, 'line');
    // The first series takes places 0 to 2 at y 40, the second 3 to 5 at y 120. The description
    // below relies on this order: place 4 is February (4 % 3 = 1) of series B.
    const marks = [40, 120].flatMap((y, row) => columns.map(({ x }: any) => placeMark({ x, y }, 9, row)));
    const chart = createChart(document.getElementById('chart'), { tooltip: document.getElementById('chart-tip') });
    // Five grid lines, 37.5 apart, fill the plot from 10 to 160. Their texts repeat on purpose:
    // the axis is expected to show each one once.
    chart.draw([
      drawGrid(plot, ['1', '1', '1', '0', '0'].map((text, index) => ({ y: 10 + index * 37.5, text }))),
      drawLine(plot, columns.map(({ x }: any) => ({ x, y: 40 })), 'tone-0'),
      drawLabels(columns, 180, [0, 1, 2], (index: number) => months[index]),
    ], {
      places: marks,
      // The tags in the label must come out as plain characters, not as bold text.
      describe: (index: number) => ({ title: months[index % 3], lines: [{ label: index < 3 ? '<b>A</b>' : 'B', value: String(index) }] }),
    });
  });
  return page;
}

test('a chart is read mark by mark with the arrow keys, and each is heard', async () => {
  const page = await openChart();
  const reader = page.getByRole('slider', { name: 'Sales' });
  await reader.focus();
  const read: (string | null)[] = [];
  // Focus alone already shows the last place, 5. From there the keys lead to 2, 1, 0 and 3: up and
  // down change the series and keep the month.
  for (const key of ['ArrowDown', 'ArrowLeft', 'Home', 'ArrowUp']) {
    await page.keyboard.press(key);
    read.push(await reader.getAttribute('aria-valuetext'));
  }
  assert.deepEqual(read, ['March 2026; <b>A</b> 2', 'February 2026; <b>A</b> 1', 'January 2026; <b>A</b> 0', 'January 2026; B 3']);
  assert.equal(await page.locator('#chart-tip').innerText(), 'January 2026\nB\n3');
  await page.keyboard.press('Escape');
  assert.ok(await page.locator('#chart-tip').isHidden());
});

test('labels make room when the chart gets narrower, and come back', async () => {
  const page = await openChart();
  const readVisible = () => page.locator('.chart-labels text:visible').allTextContents();
  const all = ['January 2026', 'February 2026', 'March 2026'];
  assert.deepEqual(await readVisible(), all);
  // The last label outlives the others as the width shrinks, and "auto" proves that hidden ones
  // return.
  for (const [width, expected] of [['150px', ['January 2026', 'March 2026']], ['80px', ['March 2026']], ['auto', all]] as const) {
    await page.evaluate(value => { document.getElementById('frame')!.style.width = value; }, width);
    // The labels are arranged anew only after the browser reports the new size, so reading them at
    // once could still find the old ones.
    await page.waitForFunction(count => [...document.querySelectorAll('.chart-labels text')]
      .filter(text => text.getAttribute('visibility') === 'visible').length === count, expected.length);
    assert.deepEqual(await readVisible(), expected);
  }
  assert.deepEqual(await page.locator('.chart-axis text').allTextContents(), ['1', '0']);
});

test('a series is hidden and shown from the keyboard, again and again', async () => {
  const page = await openChart();
  await page.evaluate(() => {
    const list = document.querySelector('main')!;
    const hidden = new Set<string>();
    const toggle = (id: string) => {
      if (!hidden.delete(id)) hidden.add(id);
      draw();
    };
    const draw = () => {
      // The quote in the id would end an attribute value or a selector early if it were inserted
      // unescaped.
      const entries = ['a"1', 'b'].map(id => ({ id, name: id, colour: '', isHidden: hidden.has(id) }));
      (window as any).drawLegend(list, entries, toggle);
    };
    draw();
  });
  const toggle = page.getByRole('button', { name: 'a"1' });
  await toggle.focus();
  // The button gets the focus only once, before the loop. As each press draws the legend again,
  // the second Enter works only if the focus is still on this button afterwards.
  for (const pressed of ['false', 'true']) {
    await page.keyboard.press('Enter');
    assert.equal(await toggle.getAttribute('aria-pressed'), pressed);
  }
});
