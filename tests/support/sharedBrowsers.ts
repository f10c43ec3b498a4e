import { type Browser, chromium } from 'playwright-core';

import { findBrowser } from '../../app/src/platform/browserPath.ts';
import { UNSEEN } from './unseenBrowser.ts';

/** The suggestions of the address bar are pages of their own, and work as much as the page under test. */
const WITHOUT_SUGGESTIONS = '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup,PaintHolding';

/** Starts browsers for all test files that get this environment: one for each file would be a quarter more work. */
export async function shareBrowsers(count: number): Promise<NodeJS.ProcessEnv> {
  // They end with this process, which decides itself what a signal means.
  const options = { ...getOptions(), handleSIGINT: false, handleSIGTERM: false, handleSIGHUP: false };
  const servers = await Promise.all(Array.from({ length: count }, () => chromium.launchServer(options)));
  return { BRINDLEMARK_TEST_BROWSERS: servers.map(server => server.wsEndpoint()).join(' ') };
}

/** One of the shared browsers, or one for this file. */
export function openBrowser(): Promise<Browser> {
  const shared = process.env.BRINDLEMARK_TEST_BROWSERS?.split(' ');
  return shared ? chromium.connect(shared[process.pid % shared.length]!) : chromium.launch(getOptions());
}

function getOptions() {
  return { executablePath: findBrowser(), args: [WITHOUT_SUGGESTIONS, ...UNSEEN] };
}
