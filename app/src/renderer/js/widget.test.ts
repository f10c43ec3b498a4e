import assert from 'node:assert/strict';
import { test } from 'node:test';

import { type OpenedPage, type PageOptions, openPage } from '../../../../tests/support/page.ts';
import { getAgencies } from '../../main/agencies/agencies.ts';
import { readLocaleFile } from '../../main/common/translations.ts';
import type { Language } from '../../shared/application.ts';
import type { DashboardData } from '../../shared/dashboard.ts';

const TWO_MINUTES = 2 * 60_000;

function createData(today: number): DashboardData {
  const values = { today, todayDownloads: 3, week: 5000, weekDownloads: 40, month: 23_456, monthDownloads: 1500 };
  const agencies = Object.values(getAgencies()).map(({ id, name }) => ({ id, name, enabled: true, values }));
  return { currency: 'USD', totals: values, agencies } as unknown as DashboardData;
}

function getTexts(language: Language) {
  return { language, strings: readLocaleFile(language).widget as Record<string, string> };
}

async function openWidget(answers: PageOptions['answers'] = {}): Promise<OpenedPage> {
  const opened = await openPage({
    file: 'widget.html',
    answers: {
      getDesktopWidgetData: () => createData(12.5),
      getDesktopWidgetTheme: () => 'dark',
      getDesktopWidgetTranslations: () => getTexts('en'),
      getDesktopWidgetSettings: () => ({ visible: true }),
      ...answers,
    },
  });
  await opened.page.setViewportSize({ width: 288, height: 320 });
  return opened;
}

async function expectCard({ page }: OpenedPage, title: string, total: string): Promise<void> {
  await page.locator('#widget-title', { hasText: title }).waitFor();
  await page.locator('#widget-total', { hasText: total }).waitFor();
}

function countReads({ calls }: OpenedPage): number {
  return calls.filter(({ member }) => member === 'getDesktopWidgetData').length;
}

test('the widget shows every agency without scrolling, in each language and theme', async () => {
  const widget = await openWidget();
  const { page, push } = widget;
  await expectCard(widget, 'Today’s earnings', '$12.50');
  assert.equal(await page.locator('html').getAttribute('color-theme'), 'dark');
  assert.equal(await page.getByRole('table', { name: 'Earnings and downloads by agency' }).getByRole('row').count(), 7);
  for (const language of ['de', 'es', 'nl', 'en'] as const) {
    await push('onDesktopWidgetTranslationsChanged', getTexts(language));
    assert.equal(await page.locator('html').getAttribute('lang'), language);
    const overflow = await page.locator('#widget').evaluate(({ scrollHeight, clientHeight, scrollWidth, clientWidth }) =>
      [scrollHeight - clientHeight, scrollWidth - clientWidth]);
    assert.deepEqual(overflow, [0, 0], language);
  }
  await push('onDesktopWidgetThemeChanged', 'coffee');
  assert.equal(await page.locator('html').getAttribute('color-theme'), 'coffee');
  await push('onDesktopWidgetThemeChanged', 'unknown');
  assert.equal(await page.locator('html').getAttribute('color-theme'), 'light');
});

test('the arrows go round the periods, one change at a time', async () => {
  const widget = await openWidget();
  const { page } = widget;
  await expectCard(widget, 'Today’s earnings', '$12.50');
  await page.getByLabel('Show previous earnings period').evaluate((button: HTMLElement) => {
    button.click();
    button.click();
  });
  await expectCard(widget, 'This month’s earnings', '$23.5K');
  await page.locator('#widget-summary:not(.is-changing)').waitFor();
  assert.equal(await page.locator('#widget-title').innerText(), 'This month’s earnings');
  await page.getByLabel('Show next earnings period').click();
  await expectCard(widget, 'Today’s earnings', '$12.50');
});

test('the periods change by themselves only while the widget is on the desktop', async () => {
  const widget = await openWidget();
  const { page, push } = widget;
  await page.clock.install();
  // The widget's timer was started before the clock was replaced. This starts it anew.
  await push('onDesktopWidgetVisibilityChanged', { visible: true });
  await page.clock.runFor(TWO_MINUTES + 200);
  await expectCard(widget, 'This week’s earnings', '$5,000.00');
  await push('onDesktopWidgetVisibilityChanged', { visible: false });
  const reads = countReads(widget);
  await page.clock.runFor(3 * TWO_MINUTES);
  assert.equal(countReads(widget), reads);
  await push('onDesktopWidgetVisibilityChanged', { visible: true });
  await page.clock.runFor(TWO_MINUTES - 1000);
  assert.equal(countReads(widget), reads);
  await page.clock.runFor(1200);
  await expectCard(widget, 'This month’s earnings', '$23.5K');
});

test('an answer that a newer one has overtaken is dropped, and a failed read changes nothing', async () => {
  const answers: ((data: DashboardData | Promise<never>) => void)[] = [];
  const widget = await openWidget({ getDesktopWidgetData: () => new Promise(resolve => answers.push(resolve)) });
  const { page, push, log } = widget;
  const total = page.locator('#widget-total');
  await page.getByText('Today’s earnings').waitFor();
  assert.equal(await total.innerText(), 'US$0.00');
  assert.equal(await page.locator('#widget-updated').isVisible(), false, 'nothing has been read yet');

  await push('onDesktopWidgetDataChanged');
  while (answers.length < 2) await page.waitForTimeout(10);
  answers[1]!(createData(2));
  await expectCard(widget, 'Today’s earnings', '$2.00');
  answers[0]!(createData(1));
  await push('onDesktopWidgetDataChanged');
  while (answers.length < 3) await page.waitForTimeout(10);
  answers[2]!(Promise.reject(new Error('database closed')));
  while (!/\[desktop-widget\] Could not load data:.*database closed/s.test(log.join())) await page.waitForTimeout(10);
  assert.equal(await total.innerText(), '$2.00');
});

test('without theme and texts the widget stays light and says nothing', async () => {
  const fail = () => { throw new Error('not now'); };
  const { page, push, log } = await openWidget({ getDesktopWidgetTheme: fail, getDesktopWidgetTranslations: fail });
  while (!/\[desktop-widget\] Could not load translations:/.test(log.join())) await page.waitForTimeout(10);
  assert.equal(await page.locator('html').getAttribute('color-theme'), 'light');
  assert.match(await page.locator('#widget').innerText(), /^Brindlemark\s+‹\s+›\s+US\$0\.00\s*$/);
  await push('onDesktopWidgetTranslationsChanged', getTexts('nl'));
  await page.getByText('Inkomsten vandaag').waitFor();
  await page.getByText('US$ 12,50').first().waitFor();
});
