import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openPage } from '../../../../tests/support/page.ts';
import { getSection } from '../../main/common/translations.ts';
import type { UpdateWindowSnapshot } from '../../shared/updates.ts';

function createSnapshot(changes: Partial<UpdateWindowSnapshot> = {}): UpdateWindowSnapshot {
  return {
    phase: 'available', required: false, current: '1.0.0', latest: '1.1.0', notes: '', received: 0, total: 0, error: '',
    installMessage: '', platformKey: 'linux-x64', blocking: false,
    strings: { ...getSection('update', 'en') as Record<string, string>, language: 'en' }, ...changes,
  };
}

test('the update window offers in every phase what is possible in it', async () => {
  const { page, push } = await openPage({ file: 'updates/index.html', answers: { state: () => createSnapshot({ notes: '<b>New</b>\n  things' }) } });
  await page.getByText('A new version of Brindlemark is available.').waitFor();
  assert.equal(await page.title(), 'Update available');
  assert.equal(await page.locator('#notes').innerText(), '<b>New</b>\n  things');

  for (const [changes, buttons, message] of [
    [{ phase: 'idle' }, 'Later, Quit', ''],
    [{ phase: 'checking', blocking: true }, 'Quit', ''],
    [{ phase: 'available' }, 'Download update, Later, Quit', ''],
    [{ phase: 'available', blocking: true }, 'Download update, Quit', ''],
    [{ phase: 'downloading', received: 1, total: 3 }, 'Quit', 'Downloading…'],
    [{ phase: 'ready' }, 'Install update, Later, Quit', 'The update was downloaded and verified.'],
    [{ phase: 'installing' }, 'Quit', 'Starting the update…'],
    [{ phase: 'installed', installMessage: 'update-started-installer' }, 'Quit', 'The installer is starting. The app will close.'],
    [{ phase: 'error', error: 'cancelled' }, 'Try again, Later, Quit', 'The download failed. Check your internet connection and try again.'],
    [{ phase: 'error', error: 'bad-download', blocking: true }, 'Try again, Quit', 'The downloaded file could not be verified. Please try again.'],
    [{ phase: 'error', error: 'install-failed' }, 'Install update, Later, Quit', /^The update could not be started\. Try again/],
  ] as const) {
    await push('onChange', createSnapshot(changes));
    const shown = await page.locator('button:visible').allInnerTexts();
    assert.equal(shown.join(', '), buttons, JSON.stringify(changes));
    const status = await page.locator('#message').innerText();
    if (typeof message === 'string') assert.equal(status, message);
    else assert.match(status, message);
    const isDownloading = changes.phase === 'downloading';
    assert.equal(await page.getByRole('progressbar').isVisible(), isDownloading);
    if (isDownloading) assert.equal(await page.getByRole('progressbar').getAttribute('aria-valuenow'), '33');
  }
  assert.equal(await page.locator('#notes').isVisible(), false);
});

test('while an action waits the page shows what is pushed, and after a failure what is true', async () => {
  let fail = (_error: Error) => {};
  const { page, push, calls } = await openPage({
    file: 'updates/index.html',
    answers: { state: () => createSnapshot(), download: () => new Promise((_resolve, reject) => { fail = reject; }) },
  });
  const download = page.getByRole('button', { name: 'Download update' });
  await download.click();
  await push('onChange', createSnapshot());
  assert.equal(await download.isDisabled(), true);
  fail(new Error('lost'));
  await page.locator('#download:enabled').waitFor();
  assert.deepEqual(calls.map(({ member }) => member), ['state', 'download', 'state']);
});
