/*
 * Joins the parts of the updater into one controller for the main process. The configuration feeds
 * the service, the gate shows the service's state in the update window, and the daily check asks
 * the same service, so all of them share one state. Callers reach it through `getUpdates`, which
 * builds everything at the first call.
 */
import { join } from 'node:path';

import { application, openPath, showInFolder, startDetached } from '../../platform/index.ts';
import { isPackaged } from '../../platform/runMode.ts';
import { getUserDataFolder } from '../../platform/userData.ts';
import type { UpdateWindowSnapshot } from '../../shared/updates.ts';
import { addresses } from '../addresses.ts';
import { updateChannel, version } from '../common/appInfo.ts';
import { getLanguageStore } from '../common/languageStore.ts';
import { getSection } from '../common/translations.ts';
import { updateConfig } from './config.ts';
import { createDailyCheck } from './dailyCheck.ts';
import { createUpdateGate } from './gate.ts';
import { createUpdateService } from './service.ts';

/**
 * Kept for good once made: building the gate registers the window's request handlers, which a
 * second controller would register again.
 */
let controller: ReturnType<typeof createController> | null = null;

/** The one update controller, made at the first call. */
export function getUpdates() {
  return controller ??= createController();
}

function createController() {
  const config = updateConfig({ env: process.env, isPackaged, channel: updateChannel });
  const languageStore = getLanguageStore();
  // The spread comes first, so the keys below it win. An empty version override counts as none.
  const service = createUpdateService({
    ...config,
    currentVersion: config.currentVersionOverride || version,
    directory: join(getUserDataFolder(), 'updates'),
    desktop: { openPath, showInFolder, startDetached },
    quit: () => void application.quit(),
  });
  // The gate calls `getStrings` for each snapshot, so a language chosen later shows up in the next
  // one.
  const gate = createUpdateGate({ service, getStrings });

  function getStrings(): UpdateWindowSnapshot['strings'] {
    const language = languageStore.read();
    const texts = getSection('update', language) as Record<string, string>;
    // Where the maker has named no site of its own, the update server's is the next best.
    const website = addresses.website || new URL(config.manifestUrl).origin;
    return { ...texts, errorInstall: texts.errorInstall!.replace('{website}', website), language };
  }

  return {
    runStartupCheck: gate.run,
    checkNow: gate.openIfAvailable,
    focusWindow: gate.focus,
    rememberLanguage: languageStore.write,
    startDailyCheck: createDailyCheck(service),
  };
}
