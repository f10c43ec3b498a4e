import { type Dictionary, LOCALES, type StartupPage } from '../../shared/application.ts';

const status = document.getElementById('startup-status')!;
let texts: Dictionary | null = null;
let loadedPages: StartupPage[] = [];

const language = readLanguage();
document.documentElement.lang = language;
if (window.api) connect();
else window.addEventListener('api-ready', connect, { once: true });

function connect(): void {
  // Subscribed before the texts are asked for, so that no page is missed while they load.
  window.api.onStartupProgress(pages => {
    if (pages.length > 0) loadedPages = pages;
    drawProgress();
  });
  window.api.getStartupStrings(language).then(showTexts).catch(error => {
    console.warn('[startup] Could not load translated strings:', error);
  });
}

function readLanguage(): string {
  try {
    const saved = localStorage.getItem('pallorin.language') ?? '';
    return Object.hasOwn(LOCALES, saved) ? saved : 'en';
  } catch {
    return 'en';
  }
}

function showTexts(loaded: Dictionary): void {
  texts = loaded;
  if (texts.title) document.getElementById('startup-title')!.textContent = String(texts.title);
  if (texts.checking) status.textContent = String(texts.checking);
  drawProgress();
}

function drawProgress(): void {
  if (!texts || loadedPages.length === 0) return;
  const labels = texts.pages as Dictionary | undefined;
  const names = loadedPages.map(page => labels?.[page] ?? page);
  status.textContent = `${texts.loaded}: ${names.join(' · ')}`;
  status.parentElement!.classList.add('is-progress');
}
