import type { AgencyRefreshFailure, SupportReply, SupportReport } from '../../../../shared/application.ts';
import { setDisabled } from '../../elements.ts';
import { getElement } from '../../shell/components.ts';
import { copyFromButton, showLabel } from './copying.ts';
import { describeApplication, describeRefreshFailure, label, MISSING } from './diagnostics.ts';

interface Controls {
  dialog: HTMLDialogElement;
  type: HTMLSelectElement;
  subject: HTMLInputElement;
  message: HTMLTextAreaElement;
  copyButton: HTMLButtonElement;
  sendButton: HTMLButtonElement | null;
  diagnosticsBox: HTMLInputElement | null;
}

export function bindSupportDialog(): void {
  const dialog = getElement<HTMLDialogElement>('settings-support-dialog');
  const type = getElement<HTMLSelectElement>('support-message-type');
  const subject = getElement<HTMLInputElement>('support-subject');
  const message = getElement<HTMLTextAreaElement>('support-message');
  const copyButton = getElement<HTMLButtonElement>('support-copy-message');
  const sendButton = getElement<HTMLButtonElement>('support-send-message');
  const diagnosticsBox = getElement<HTMLInputElement>('support-include-diagnostics');
  if (!dialog || !type || !subject || !message || !copyButton) return;
  connect({ dialog, type, subject, message, copyButton, sendButton, diagnosticsBox });
}

function connect({ dialog, type, subject, message, copyButton, sendButton, diagnosticsBox }: Controls): void {
  // Kept after a failure: a message that arrived all the same is then not counted twice.
  let reportId = createReportId();

  for (const action of document.querySelectorAll<HTMLElement>('[data-support-type]')) {
    action.addEventListener('click', () => open(action.dataset.supportType || 'bug'));
  }
  for (const button of dialog.querySelectorAll('[data-dialog-close]')) button.addEventListener('click', () => dialog.close());
  type.addEventListener('change', () => showStatus(''));
  sendButton?.addEventListener('click', () => send(sendButton));
  copyButton.addEventListener('click', async () => copyFromButton(copyButton, 'settings.copyMessage', await compose()));

  function open(messageType: string): void {
    type.value = messageType;
    reportId = createReportId();
    showStatus('');
    dialog.showModal();
    requestAnimationFrame(() => subject.focus());
  }

  async function send(button: HTMLButtonElement): Promise<void> {
    const report: SupportReport = {
      type: type.value as SupportReport['type'],
      subject: subject.value,
      message: message.value,
      includeDiagnostics: diagnosticsBox?.checked ?? false,
      reportId,
    };
    showSending(button, true);
    showStatus('');
    const reply = await requestSending(report);
    showSending(button, false);
    if (!reply.success) {
      showStatus(window.appTranslate(`auth.errors.${reply.error || 'reportUnavailable'}`));
      return;
    }
    // The dialog can have been opened again meanwhile, for another message.
    if (reportId === report.reportId) {
      reportId = createReportId();
      dialog.close();
    }
    if (subject.value === report.subject) subject.value = '';
    if (message.value === report.message) message.value = '';
    window.showMessage(label('sent'), 'success');
  }

  async function compose(): Promise<string> {
    const lines = [
      `${label('messageType')}: ${type.selectedOptions[0]?.text.trim()}`,
      `${label('subject')}: ${subject.value.trim() || MISSING}`,
      '',
      message.value.trim() || MISSING,
    ];
    if (diagnosticsBox?.checked) {
      lines.push('', `--- ${label('diagnostics')} ---`, describeApplication());
      if (type.value === 'bug') lines.push('', describeRefreshFailure(await readRefreshFailure()));
    }
    return lines.join('\n');
  }
}

function showSending(button: HTMLButtonElement, sending: boolean): void {
  setDisabled(button, sending);
  button.ariaBusy = String(sending);
  showLabel(button, sending ? 'settings.sending' : 'settings.sendMessage');
}

function showStatus(text: string): void {
  const status = getElement('support-send-status');
  if (status) status.textContent = text;
}

async function requestSending(report: SupportReport): Promise<SupportReply> {
  try {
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
  return [...crypto.getRandomValues(new Uint8Array(16))].map(byte => byte.toString(16).padStart(2, '0')).join('');
}
