import { getAgencies } from './src/main/agencies/agencies.ts';
import { iconFile, pagesFolder } from './src/main/common/paths.ts';
import type { StartedBrowser } from './src/platform/browserStart.ts';
import { application, DataFolderError } from './src/platform/index.ts';
import type { Launch } from './src/platform/launch.ts';
import { getUserDataFolder } from './src/platform/userData.ts';

/** All that follows once the browser is starting. */
export async function runProgram(launch: Launch): Promise<void> {
  let browserReady: Promise<void> | null = null;
  try {
    if (!launch.browser) throw new DataFolderError(getUserDataFolder(), launch.folderFailure);
    browserReady = startPlatform(launch.browser);
    const { startApplication } = await import('./src/main/start/startup.ts');
    await startApplication(browserReady);
  } catch (error) {
    const { reportStartFailure } = await import('./src/main/start/startFailure.ts');
    await reportStartFailure(error, () => browserReady ?? startPlatform());
  }
}

function startPlatform(browser?: Promise<StartedBrowser>): Promise<void> {
  const ready = application.start({
    browser,
    pagesFolder,
    iconFile,
    sessions: Object.values(getAgencies()).map(agency => agency.partition),
  });
  // Whoever waits for it gets the failure; until then it must not count as unhandled.
  ready.catch(() => {});
  return ready;
}
