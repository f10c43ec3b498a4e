import assert from 'node:assert/strict';
import { test } from 'node:test';

import { createContributor } from './sites/contributor.ts';
import { startSites } from './sites/index.ts';
import { connectAdobe, updateAdobe } from './support/adobe.ts';
import { launchApplication } from './support/launch.ts';

test('who signs in to Adobe Stock and updates it sees the earnings, on the widget until the logout', async t => {
  const contributor = createContributor({ filesPerWeek: 2 });
  const sites = await startSites(0, contributor);
  t.after(sites.stop);
  const application = await launchApplication({ env: { BRINDLEMARK_ADDRESSES: sites.addressesFile } });
  t.after(application.end);

  const main = await application.getPage('renderer/index.html');
  await connectAdobe(application, main, sites.adobe);
  await updateAdobe(main);
  await main.locator('.sidebar-item[data-page=dashboard]').click();

  const { balance } = contributor.getAccount('adobe');
  const shown = balance.toLocaleString('en', { style: 'currency', currency: 'USD' });
  await main.locator('#page-dashboard .kpi', { hasText: 'Balance' }).getByText(shown, { exact: true }).waitFor();
  const latest = contributor.getAccount('adobe').sales[0]!;
  assert.ok((await main.locator('#page-dashboard').innerText()).includes(latest.item.file.title));

  await main.evaluate(() => window.api.setDesktopWidgetVisible(true));
  const row = (await application.getPage('widget.html')).getByText('Adobe Stock');
  await row.waitFor();
  await main.evaluate(() => window.api.logoutAgency('adobe'));
  await row.waitFor({ state: 'detached' });
});
