import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

import { application, copyText, openExternal } from '../../platform/index.ts';
import type { LicenseKey } from '../../shared/application.ts';
import { addresses } from '../addresses.ts';
import { getAgencyStates } from '../agencyManager/index.ts';
import { translateUpdateProblems } from '../agencyManager/updateProblems.ts';
import { productName, version } from '../common/appInfo.ts';
import { handleRead, handleRequest } from '../common/channel.ts';
import { pagesFolder } from '../common/paths.ts';
import {
  getLanguage, getStartupStrings, getTranslations, isSupportedLanguage, setLanguage, t,
} from '../common/translations.ts';
import { saveExport } from '../exports/saveExport.ts';
import type { Services } from '../services/index.ts';
import { getUpdates } from '../updates/controller.ts';
import { getMainWindow } from '../windows/index.ts';
import { requireMainWindowSender } from '../windows/senderRules.ts';

const MAX_COPIED_BYTES = 1_000_000;
const MAX_PAGE_NAME_LENGTH = 200;

const pageFragments = new Set([
  'dashboard', 'agencies', 'sales', 'portfolio', 'portfolio-trends', 'sales-stats', 'upload-stats', 'keywords',
  'hot-sales', 'rank-tracking', 'collections', 'goals', 'settings', 'help-support',
].map(page => `pages/${page}/index.html`));

export function registerApplicationHandlers({ desktopWidget }: Services): void {
  handleRead('app:get-state', () => ({
    productName,
    language: getLanguage(),
    translations: getTranslations(),
    ...getAgencyStates(),
  }));

  handleRead('app:get-info', () => ({
    name: productName,
    version,
    platform: process.platform,
    architecture: process.arch,
    ...application.getVersions(),
  }));

  handleRead('app:get-startup-strings', language => getStartupStrings(language));

  handleRequest('app:set-language', async (event, language) => {
    requireMainWindowSender(event, 'change language');
    if (!isSupportedLanguage(language)) throw new Error('Unsupported language.');
    const before = getTranslations();
    setLanguage(language);
    translateUpdateProblems(before);
    getUpdates().rememberLanguage(language);
    desktopWidget.broadcastTranslations();
    await getMainWindow()?.setTitle(t('app.title'));
    return { language: getLanguage(), translations: getTranslations() };
  });

  handleRequest('app:check-for-updates', async event => {
    requireMainWindowSender(event, 'check for updates');
    const { status } = await getUpdates().checkNow();
    return { status };
  });

  handleRequest('app:copy-text', async (event, text) => {
    requireMainWindowSender(event, 'copy text');
    if (typeof text !== 'string' || Buffer.byteLength(text) > MAX_COPIED_BYTES) {
      throw new Error('Text must be a string of at most 1 MB.');
    }
    await copyText(text);
    return true;
  });

  handleRequest('app:save-file', (event, name, content) => {
    requireMainWindowSender(event, 'save file');
    if (typeof name !== 'string' || typeof content !== 'string') throw new Error('A file needs a name and its content.');
    return saveExport(event.window, { name, content: Buffer.from(content, 'base64') });
  });

  handleRequest('app:open-license-source', async (event, key) => {
    requireMainWindowSender(event, 'open license source');
    if (!isLicenseKey(key)) throw new Error('Unknown license source');
    await openExternal(addresses.licenses[key]);
    return true;
  });

  handleRequest('app:load-page', (event, name) => {
    requireMainWindowSender(event, 'load application page');
    if (typeof name !== 'string' || name.length > MAX_PAGE_NAME_LENGTH) {
      throw new Error(`Page name must be a string of at most ${MAX_PAGE_NAME_LENGTH} characters.`);
    }
    if (!pageFragments.has(name)) throw new Error(`Invalid page requested: ${name}`);
    return readFile(join(pagesFolder, name), 'utf8');
  });
}

function isLicenseKey(value: unknown): value is LicenseKey {
  return typeof value === 'string' && Object.hasOwn(addresses.licenses, value);
}
