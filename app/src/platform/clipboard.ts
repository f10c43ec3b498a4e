import { withBrowser } from './browserProcess.ts';
import { runScript } from './pageScripts.ts';
import { withHiddenPage } from './targets.ts';

/**
 * Puts the text on the clipboard, through a page of its own: the browser refuses a window that lost the keyboard between
 * the user's click and this call.
 */
export async function copyText(text: string): Promise<void> {
  await withBrowser('', browser => withHiddenPage(browser, async ({ page, start }) => {
    await start();
    await page.send('Emulation.setFocusEmulationEnabled', { enabled: true });
    const isCopied = await runScript<boolean>(page, `(${COPY_SCRIPT})(${JSON.stringify(text)})`, true);
    if (!isCopied) throw new Error('The text could not be copied.');
  }));
}

const COPY_SCRIPT = `text => {
  addEventListener('copy', event => {
    event.clipboardData.setData('text/plain', text);
    event.preventDefault();
  });
  return document.execCommand('copy');
}`;
