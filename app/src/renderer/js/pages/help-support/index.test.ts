/*
 * Drives the support dialog in an opened page and checks what it copies, what it sends and what
 * stays in its fields. Answers to the window's API are given by each test, and the recorded calls
 * show what the page passed on. The tests cover the copied text, a repeated sending after a
 * failure, and answers that arrive when the dialog has been closed or opened again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { type OpenedPage, type PageOptions, openShell } from '../../../../../../tests/support/page.ts';
import type { AgencyRefreshFailure, SupportReply } from '../../../../shared/application.ts';

/**
 * Compared as an exact string, so the order and wording of these lines must match what
 * describeApplication writes in the test shell.
 */
const APPLICATION = `Application: Brindlemark
Version: 1.2.3
System: linux (x64)
Node.js: 20.1.0
Chromium: 156.0.1
Interface language: en
Theme: light`;

/**
 * The null and empty fields are there on purpose: the expected text below has no line for kind,
 * expected or found.
 */
const failure: AgencyRefreshFailure = {
  agency: 'getty', occurredAt: 'yesterday', stage: 'statements', name: 'GettyScrapeError', message: 'no answer',
  kind: null, status: 503, endpoint: '/api/batches', attempts: 3, expected: null, found: '',
};

/**
 * The given answers are spread last, so a test can replace the default copyText.
 */
async function openHelp(answers: PageOptions['answers'] = {}): Promise<OpenedPage> {
  const opened = await openShell({ answers: { copyText: () => true, ...answers } });
  await opened.page.click('.sidebar-item[data-page="help-support"]');
  return opened;
}

/**
 * The first argument of each call to the member, in the order of the calls.
 */
function argumentsOf({ calls }: OpenedPage, member: string): any[] {
  return calls.filter(call => call.member === member).map(({ args }) => args[0]);
}

const writeMessage = async (page: Page, subject: string, message: string) => {
  await page.fill('#support-subject', subject);
  await page.fill('#support-message', message);
};

test('a copied message holds the diagnostics that its type and the box ask for', async () => {
  const help = await openHelp({ getRecentAgencyRefreshError: () => failure });
  const { page } = help;
  // Waits until the button has its usual name again; otherwise the next copy could find the
  // "Copied" of this one and go on too early.
  const copy = async () => {
    await page.click('#support-copy-message');
    await page.getByRole('button', { name: 'Copied' }).waitFor();
    await page.getByRole('button', { name: 'Copy message' }).waitFor();
    return argumentsOf(help, 'copyText').at(-1);
  };

  await page.click('[data-support-type="bug"]');
  // The spaces around both texts must be gone in the copied message.
  await writeMessage(page, ' Chart ', ' It is empty. ');
  assert.equal(await copy(), `Message type: Report a bug
Subject: Chart

It is empty.

--- Diagnostics ---
${APPLICATION}

--- Most recent agency update error (sanitized) ---
Agency: getty
Time: yesterday
Stage: statements
Error: GettyScrapeError: no answer
Status: HTTP 503
Request: /api/batches
Attempts: 3`);

  // The agency failure belongs to bug reports alone, so another type leaves it out although the
  // box is still checked. Empty fields become dashes.
  await page.selectOption('#support-message-type', 'feature');
  await writeMessage(page, '', '');
  assert.equal(await copy(), `Message type: Request a feature\nSubject: —\n\n—\n\n--- Diagnostics ---\n${APPLICATION}`);
  await page.uncheck('#support-include-diagnostics');
  assert.equal(await copy(), 'Message type: Request a feature\nSubject: —\n\n—');
});

test('a message that could not be sent stays and is sent again as the same report', async () => {
  // Taken from the front, one for each sending: refused, accepted, and accepted again for the
  // second message.
  const replies: SupportReply[] = [{ success: false, error: 'reportLimit' }, { success: true }, { success: true }];
  const help = await openHelp({ sendSupportReport: () => replies.shift() });
  const { page } = help;
  await page.click('[data-support-type="bug"]');
  await writeMessage(page, 'Chart', 'It is empty.');
  await page.click('#support-send-message');
  await page.getByRole('alert').getByText('You have reached the daily limit').waitFor();
  // The dialog is still open with its text after the refusal, so the same message goes out without
  // being typed again.
  await page.click('#support-send-message');
  await page.getByText('Thank you. Your message was sent to Quenmoor.').waitFor();
  assert.equal(await page.locator('dialog[open]').count(), 0);

  await page.click('[data-support-type="feature"]');
  // A message that was sent must not be waiting in the fields when the dialog opens for the next
  // one.
  assert.deepEqual([await page.inputValue('#support-subject'), await page.inputValue('#support-message')], ['', '']);
  await page.click('#support-send-message');
  await page.waitForSelector('dialog', { state: 'hidden' });

  const [first, again, next] = argumentsOf(help, 'sendSupportReport');
  // 16 random bytes, two hexadecimal digits each.
  assert.match(first.reportId, /^[0-9a-f]{32}$/);
  assert.deepEqual(first, {
    type: 'bug', subject: 'Chart', message: 'It is empty.', includeDiagnostics: true, reportId: first.reportId,
  });
  // Equal down to the reportId: the repeated sending is the same report, while a newly opened
  // dialog makes another.
  assert.deepEqual(again, first);
  assert.notEqual(next.reportId, first.reportId);
});

test('the answer to an earlier message leaves alone what is written meanwhile', async () => {
  // Each sending replaces this function with the one that resolves its own promise, so the test
  // decides when the reply comes.
  let answer = (_reply: SupportReply): void => {};
  const { page } = await openHelp({ sendSupportReport: () => new Promise<SupportReply>(resolve => { answer = resolve; }) });
  await page.click('[data-support-type="bug"]');
  await writeMessage(page, 'Chart', 'It is empty.');
  await page.click('#support-send-message');
  await page.getByRole('button', { name: 'Sending…' }).waitFor();
  // Closing the dialog does not stop the sending; the reply arrives later, when the dialog is open
  // for another message.
  await page.keyboard.press('Escape');
  await page.click('[data-support-type="feature"]');
  await page.fill('#support-message', 'A new wish');
  answer({ success: true });
  await page.getByText('Thank you.').waitFor();
  // An open dialog must not keep its user from the message.
  await page.click('.app-toast-close');
  assert.equal(await page.locator('dialog[open]').count(), 1);
  // The subject was still "Chart" as sent and is cleared; the message had become "A new wish" and
  // stays.
  assert.deepEqual([await page.inputValue('#support-subject'), await page.inputValue('#support-message')], ['', 'A new wish']);

  await page.click('#support-send-message');
  // This time nobody opens the dialog again, so the failure has to show outside it, and the text
  // must still be there at the next opening.
  await page.keyboard.press('Escape');
  answer({ success: false, error: 'reportUnavailable' });
  await page.getByText('The message could not be sent. Please try again later.').waitFor();
  await page.click('[data-support-type="feature"]');
  assert.equal(await page.inputValue('#support-message'), 'A new wish');

  // Another page can come up by itself, and must not be blocked by a dialog that nobody sees.
  await page.evaluate(() => window.appRouter.showPage('sales'));
  assert.equal(await page.locator('dialog[open]').count(), 0);
});
