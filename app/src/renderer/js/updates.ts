import type { UpdateWindowSnapshot } from '../../shared/updates.ts';
import { findElement } from './elements.ts';

/** What the window shows beside the texts that never change their place. A button without a text is hidden. */
interface UpdateView {
  message: string;
  isFailure: boolean;
  /** Null: nothing is being downloaded. */
  percent: number | null;
  download: string;
  install: string;
  later: string;
}

const INSTALL_MESSAGES: Record<string, string> = {
  'update-opened-dmg': 'openedDmg',
  'update-started-installer': 'startedInstaller',
  'update-show-file': 'showFile',
};

const ERROR_MESSAGES: Record<string, string> = {
  'bad-download': 'errorBadDownload',
  'disk-full': 'errorDiskFull',
  'insecure-url': 'errorInsecure',
  'install-failed': 'errorInstall',
  'unsupported-platform': 'errorUnsupported',
};

/** An action waits for its answer. */
let isBusy = false;

const stopListening = window.updateApi.onChange(render);
window.addEventListener('pagehide', () => stopListening());
bind('download', () => runAction(window.updateApi.download));
bind('install', () => runAction(window.updateApi.install));
bind('later', () => window.updateApi.later());
bind('quit', () => window.updateApi.quit());
void refresh();

function bind(id: string, action: () => Promise<unknown>): void {
  findElement(id).addEventListener('click', () => {
    action().catch(error => console.error(`[updates] "${id}" failed:`, error));
  });
}

async function runAction(action: () => Promise<UpdateWindowSnapshot>): Promise<void> {
  isBusy = true;
  try {
    render(await action());
  } finally {
    isBusy = false;
    await refresh();
  }
}

async function refresh(): Promise<void> {
  render(await window.updateApi.state());
}

function chooseView({ phase, blocking, strings, error, installMessage, received, total }: UpdateWindowSnapshot): UpdateView {
  const isUnderWay = phase === 'downloading' || phase === 'installing' || phase === 'installed';
  const canInstall = phase === 'ready' || (phase === 'error' && error === 'install-failed');
  const messageKeys: Partial<Record<typeof phase, string>> = {
    downloading: 'downloading',
    ready: 'ready',
    installing: 'installing',
    installed: INSTALL_MESSAGES[installMessage],
    error: ERROR_MESSAGES[error] ?? 'errorNetwork',
  };
  return {
    message: strings[messageKeys[phase] ?? ''] ?? '',
    isFailure: phase === 'error',
    percent: phase === 'downloading' ? Math.round(total && (received / total) * 100) : null,
    download: (phase === 'available' && strings.download) || (phase === 'error' && !canInstall && strings.tryAgain) || '',
    install: (canInstall && strings.install) || '',
    later: (!blocking && !isUnderWay && strings.later) || '',
  };
}

function render(snapshot: UpdateWindowSnapshot): void {
  const { blocking, strings, current, latest, notes } = snapshot;
  const view = chooseView(snapshot);
  document.documentElement.lang = strings.language;
  document.title = (blocking ? strings.titleRequired : strings.titleAvailable) ?? '';
  showText('title', document.title);
  showText('intro', blocking ? strings.introRequired : strings.introAvailable);
  showText('current-label', strings.installedVersion);
  showText('current', current);
  showText('latest-label', strings.newVersion);
  showText('latest', latest);
  showText('notes', notes).hidden = notes === '';
  showText('message', view.message).classList.toggle('is-failure', view.isFailure);
  showProgress(view.percent);
  showButton('download', view.download).disabled = isBusy;
  showButton('install', view.install).disabled = isBusy;
  showButton('later', view.later);
  showButton('quit', strings.quit);
}

function showProgress(percent: number | null): void {
  const progress = findElement('progress');
  progress.hidden = percent === null;
  progress.ariaValueNow = String(percent ?? 0);
  progress.querySelector<HTMLElement>('.progress-fill')!.style.width = `${percent ?? 0}%`;
}

function showButton(id: string, text = ''): HTMLButtonElement {
  const button = showText(id, text) as HTMLButtonElement;
  button.hidden = text === '';
  return button;
}

function showText(id: string, text = ''): HTMLElement {
  const element = findElement(id);
  // The same text again would be read out again.
  if (element.textContent !== text) element.textContent = text;
  return element;
}
