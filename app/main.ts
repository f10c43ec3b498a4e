import { getAgencies } from './src/main/agencies.ts';
import { iconFile, pagesFolder, startupPage } from './src/main/paths.ts';
import { application } from './src/platform/index.ts';

let browserReady: Promise<void> | null = null;

try {
  if (application.requestSingleInstance()) {
    // The browser takes longest to start, so it goes first; the rest loads meanwhile.
    browserReady = startBrowser();
    const { startApplication } = await import('./src/main/startup.ts');
    await startApplication(browserReady);
  } else {
    await application.quit();
  }
} catch (error) {
  const { reportStartFailure } = await import('./src/main/startFailure.ts');
  await reportStartFailure(error, () => browserReady ?? startBrowser());
}

function startBrowser(): Promise<void> {
  const ready = application.start({
    pagesFolder,
    firstPage: startupPage,
    iconFile,
    sessions: Object.values(getAgencies()).map(agency => agency.partition),
  });
  // Whoever waits for it gets the failure; until then it must not count as unhandled.
  ready.catch(() => {});
  return ready;
}
