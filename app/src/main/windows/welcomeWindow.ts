import { startupPage } from '../common/paths.ts';

/** What the browser needs for the small window that it opens while it starts. */
export const welcomeWindow = { page: startupPage, size: { width: 440, height: 250 } };
