import { join } from 'node:path';

/** The folder of the built application, in which this code runs. */
const applicationFolder = import.meta.dirname;

export const iconFile = join(applicationFolder, 'build', 'icon.png');
export const bridgeFile = join(applicationFolder, 'bridge.js');
export const updateBridgeFile = join(applicationFolder, 'updateBridge.js');

export const readingThreadFile = join(applicationFolder, 'readingThread.js');
export const keywordThemeWorkerFile = join(applicationFolder, 'keywordThemeWorker.js');

export const pagesFolder = join(applicationFolder, 'renderer');
export const shellPage = join(pagesFolder, 'index.html');
export const startupPage = join(pagesFolder, 'startup.html');
export const widgetPage = join(pagesFolder, 'widget.html');
export const updatePage = join(pagesFolder, 'updates', 'index.html');
