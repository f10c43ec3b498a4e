/*
 * Runs the launched application against a local update server and follows the update window
 * through two cases: an offer that can be put off and one that can't. Each test publishes its
 * update before launching, so that the offer is there at the start.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';

import { type LaunchedApplication, launchApplication } from './support/launch.ts';
import { createInstaller, startUpdateServer, type UpdateServer } from './support/updateServer.ts';

const UPDATE_PAGE = 'updates/index.html';

async function launch(t: TestContext, { env }: UpdateServer): Promise<LaunchedApplication> {
  const application = await launchApplication({ env });
  // Registered right after the launch, so that the application is ended even when a later
  // assertion fails.
  t.after(application.end);
  return application;
}

test('an update that can wait holds the start until the user decides', async t => {
  const server = await startUpdateServer(t);
  server.publish({ notes: 'Faster.' }, createInstaller(20));
  const application = await launch(t, server);
  const offer = await application.getPage(UPDATE_PAGE, 'Update available');
  // The offer is the sole window, so the main one has not opened yet.
  assert.equal((await application.listWindows()).length, 1);
  await offer.getByRole('button', { name: 'Download update' }).click();
  await offer.getByRole('button', { name: 'Install update' }).waitFor();
  await offer.getByRole('button', { name: 'Later' }).click();

  const main = await application.getPage('renderer/index.html');
  assert.deepEqual(await main.evaluate(() => window.api.checkForUpdates()), { status: 'available' });
  const again = await application.getPage(UPDATE_PAGE, 'Update available');
  await again.getByText('The update was downloaded and verified.').waitFor();
  // The offer was shown twice but the installer fetched once, so the second offer relies on the
  // first download.
  assert.equal(server.requests.filter(path => path === '/installer').length, 1);
});

test('a required update is all that starts, and closing it ends the application', async t => {
  const server = await startUpdateServer(t);
  server.publish({ minimumVersion: '1.0.1' });
  const application = await launch(t, server);
  const offer = await application.getPage(UPDATE_PAGE, 'Update required');
  // Asks through the page's API directly, so the refusal is tested without depending on a button.
  assert.equal(await offer.evaluate(() => window.updateApi.later()), false);
  assert.deepEqual((await application.listWindows()).map(({ title }) => title), ['Update required']);
  await offer.close();
  assert.equal(await application.ended, 0);
});
