/*
 * Runs the support dialog: opening it for a type of message, copying the message as text, and
 * sending it as a report. The listeners share the dialog's fields and one reportId, which is
 * renewed at each opening. A sending works on a snapshot of the fields, because the user can close
 * the dialog, reopen it or go on typing before the reply comes. Failed calls to the API become
 * ordinary values, so neither copying nor sending stops halfway.
 */
import type { AgencyRefreshFailure, SupportReply, SupportReport } from '../../../../shared/application.ts';
import { copyFromButton } from '../../controls/copying.ts';
import { findElement, setDisabled } from '../../elements.ts';
import { showMessage } from '../../shell/toasts.ts';
import { showText, t } from '../../shell/translations.ts';
import { NO_VALUE } from '../../texts/formats.ts';
import { describeApplication, describeRefreshFailure, label } from '../settings/diagnostics.ts';

export function bindSupportDialog(): void {
  const dialog = findElement<HTMLDialogElement>('settings-support-dialog');
  const type = findElement<HTMLSelectElement>('support-message-type');
  const subject = findElement<HTMLInputElement>('support-subject');
  const message = findElement<HTMLTextAreaElement>('support-message');
  const copyButton = findElement<HTMLButtonElement>('support-copy-message');
  const sendButton = findElement<HTMLButtonElement>('support-send-message');
  const diagnosticsBox = findElement<HTMLInputElement>('support-include-diagnostics');
  // Kept after a failure: a message that arrived all the same is then not counted twice.
  let reportId = createReportId();

  for (const action of document.querySelectorAll<HTMLElement>('[data-support-type]')) {
    // An empty attribute opens the dialog as a bug report.
    action.addEventListener('click', () => open(action.dataset.supportType || 'bug'));
  }
  // A status from the last attempt no longer fits once the type changes.
  type.addEventListener('change', () => showStatus(''));
  sendButton.addEventListener('click', send);
  copyButton.addEventListener('click', async () => copyFromButton(copyButton, 'settings.copyMessage', await compose()));

  // The subject and message are left as they are, so a text that was not sent is still there. The
  // new id also tells a running send that its dialog is gone.
  function open(messageType: string): void {
    type.value = messageType;
    reportId = createReportId();
    showStatus('');
    dialog.showModal();
  }

  async function send(): Promise<void> {
    // The reply is compared with these values, not with the fields as they are by then.
    const report: SupportReport = {
      type: type.value as SupportReport['type'],
      subject: subject.value,
      message: message.value,
      includeDiagnostics: diagnosticsBox.checked,
      reportId,
    };
    showSending(sendButton, true);
    showStatus('');
    const reply = await requestSending(report);
    showSending(sendButton, false);
    // The dialog can have been closed meanwhile, and opened again for another message.
    const isShown = dialog.open && reportId === report.reportId;
    if (!reply.success) {
      // A reply without an error code gets the general text for an unavailable service.
      const text = t(`auth.errors.${reply.error || 'reportUnavailable'}`);
      if (isShown) showStatus(text);
      else showMessage(text, 'error');
      return;
    }
    if (isShown) dialog.close();
    // Each field is cleared only if it still holds what was sent. Someone who wrote "A new wish"
    // in the meantime keeps it, even if the subject is emptied.
    if (subject.value === report.subject) subject.value = '';
    if (message.value === report.message) message.value = '';
    showMessage(label('sent'), 'success');
  }

  async function compose(): Promise<string> {
    const lines = [
      `${label('messageType')}: ${type.selectedOptions[0]?.text.trim()}`,
      `${label('subject')}: ${subject.value.trim() || NO_VALUE}`,
      '',
      message.value.trim() || NO_VALUE,
    ];
    if (diagnosticsBox.checked) {
      lines.push('', `--- ${label('diagnostics')} ---`, describeApplication());
      // The failure is read at the time of copying. Where it can't be read, describeRefreshFailure
      // gets null and the copy still goes through.
      if (type.value === 'bug') lines.push('', describeRefreshFailure(await readRefreshFailure()));
    }
    return lines.join('\n');
  }
}

/**
 * Disabling the button keeps a second click from sending the report twice while the first is under
 * way.
 */
function showSending(button: HTMLButtonElement, sending: boolean): void {
  setDisabled(button, sending);
  button.ariaBusy = String(sending);
  showText(button, sending ? 'settings.sending' : 'settings.sendMessage');
}

function showStatus(text: string): void {
  findElement('support-send-status').textContent = text;
}

async function requestSending(report: SupportReport): Promise<SupportReply> {
  try {
    // The await is needed: without it a rejected promise would leave the function and pass by the
    // catch.
    return await window.api.sendSupportReport(report);
  } catch {
    return { success: false, error: 'reportUnavailable' };
  }
}

async function readRefreshFailure(): Promise<AgencyRefreshFailure | null> {
  try {
    return await window.api.getRecentAgencyRefreshError();
  } catch (error) {
    console.warn('[settings] Could not load recent agency refresh diagnostics:', error);
    return null;
  }
}

function createReportId(): string {
  // The padding keeps two digits for each byte, 10 becoming "0a", so the id is always 32
  // characters long.
  return [...crypto.getRandomValues(new Uint8Array(16))].map(byte => byte.toString(16).padStart(2, '0')).join('');
}
