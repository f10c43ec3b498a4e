/*
 * Keeps one small window in step with an on/off preference stored in a file and a theme held in
 * memory. `restore` and `setVisible` open the window when there is none; placing it, loading its
 * page and the later showing or hiding are chained on `lastStep`, so that they run one after
 * another. The state lives in the closure of `createDesktopWidget`, while the wiring supplies the
 * window, the work area, the data and the texts. An open page hears of changes through pushed
 * messages.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import { replaceFile } from '../../platform/files.ts';
import { error as logError, redactUrl } from '../../platform/logger.ts';
import type { AppWindow, Bounds, MessageSender } from '../../platform/types.ts';
import { getUserDataFolder } from '../../platform/userData.ts';
import type { DesktopWidgetSettings, ThemeName, WidgetTexts } from '../../shared/application.ts';
import type { DashboardData } from '../../shared/dashboard.ts';
import { isThemeName } from '../../shared/themes.ts';
import { push } from '../common/channel.ts';
import { widgetPage } from '../common/paths.ts';

const SIZE = { width: 288, height: 320 };
const EDGE_DISTANCE = 16;
/** What the widget leaves free of a display that is hardly larger than itself. */
const FREE_SPACE = 24;

interface DesktopWidgetWiring {
  createWindow(): AppWindow;
  getWorkArea(): Promise<Bounds>;
  getData(): Promise<DashboardData>;
  getTranslations(): WidgetTexts;
  onShown(): void;
  onVisibilityChanged(settings: DesktopWidgetSettings): void;
}

/** Owns the small window on the desktop that shows recent earnings, and remembers whether the user wants it. */
export function createDesktopWidget(wiring: DesktopWidgetWiring) {
  let settings: DesktopWidgetSettings | null = null;
  let theme: ThemeName = 'light';
  let window: AppWindow | null = null;
  /** What the window is busy with. The next step waits for it, or a late "show" could bring back a widget that is off. */
  let lastStep = Promise.resolve();

  // The file is read only while no settings are in memory. Callers get a copy, so that changing it
  // can't alter what is kept here.
  function getSettings(): DesktopWidgetSettings {
    settings ??= readSettings();
    return { ...settings };
  }

  // Saving comes first: if it throws, the settings, the window and the listener stay as they were.
  // Only the boolean `true` switches the widget on; 1 or 'true' count as off.
  function setVisible(wanted: unknown): DesktopWidgetSettings {
    const visible = wanted === true;
    saveSettings({ visible });
    settings = { visible };
    if (visible) window ??= openWindow();
    push(window, 'desktop-widget:visibility-changed', { visible });
    followSettings();
    wiring.onVisibilityChanged({ visible });
    return { visible };
  }

  /** The window is made even while the widget is switched off, so that it is there at once when the user wants it. */
  function restore(): void {
    window ??= openWindow();
    followSettings();
  }

  function closeWindow(): void {
    const closing = window;
    // Cleared before the closing starts, so that a step still queued for this window finds it
    // replaced and does nothing.
    window = null;
    closing?.close().catch(error => logError('[desktop-widget] Could not close the widget:', error));
  }

  function setTheme(name: unknown): boolean {
    if (!isThemeName(name)) return false;
    theme = name;
    push(window, 'desktop-widget:theme-changed', theme);
    return true;
  }

  function openWindow(): AppWindow {
    const opened = wiring.createWindow();
    opened.on('closed', () => {
      // A newer window may have been opened before this one reports its end, and must not be
      // forgotten with it.
      if (window === opened) window = null;
    });
    opened.on('load-failed', ({ isMainFrame, url, code, description }) => {
      if (isMainFrame) logError(`[desktop-widget] Failed to load ${redactUrl(url)} (${code}): ${description}`);
    });
    // The chain starts anew here: showing this window waits for its own placing and loading, not
    // for the steps of an earlier one.
    lastStep = fillWindow(opened);
    return opened;
  }

  // Failures are caught here, so that the promise in `lastStep` still resolves and the next step
  // runs.
  async function fillWindow(opened: AppWindow): Promise<void> {
    try {
      await opened.setBounds(placeInCorner(await wiring.getWorkArea()));
      await opened.loadFile(widgetPage);
    } catch (error) {
      if (!opened.isDestroyed()) logError('[desktop-widget] Could not open widget document:', error);
    }
  }

  function followSettings(): void {
    const current = window;
    if (!current) return;
    lastStep = lastStep.then(() => showOrHide(current)).catch(error => {
      if (!current.isDestroyed()) logError('[desktop-widget] Could not show or hide the widget:', error);
    });
  }

  // Reads the setting when its turn comes, not when it was queued. Switched on and off again while
  // the page still loads, both queued steps find `visible` false and hide the window.
  async function showOrHide(current: AppWindow): Promise<void> {
    if (current !== window) return;
    if (!getSettings().visible) return current.hide();
    await current.showInactive();
    push(current, 'desktop-widget:data-changed');
    wiring.onShown();
  }

  return {
    getSettings, setVisible, restore, closeWindow, setTheme,
    isWidgetSender: (sender: MessageSender) => window !== null && !window.isDestroyed() && sender.window === window,
    getWidgetData: wiring.getData,
    getTheme: () => theme,
    getTranslations: wiring.getTranslations,
    broadcastTranslations: () => push(window, 'desktop-widget:translations-changed', wiring.getTranslations()),
    notifyDataChanged: () => push(window, 'desktop-widget:data-changed'),
  };
}

/** The top right corner, beside the icons that most desktops keep on the left. */
export function placeInCorner(workArea: Bounds): Bounds {
  // On a work area of 1920 by 1040 at 0,0 the size stays 288 by 320, with x = 1920 - 288 - 16 =
  // 1616 and y = 16. On one 300 wide the width shrinks to 276 and x is 8.
  const width = Math.min(SIZE.width, workArea.width - FREE_SPACE);
  const height = Math.min(SIZE.height, workArea.height - FREE_SPACE);
  return {
    x: workArea.x + workArea.width - width - EDGE_DISTANCE,
    y: workArea.y + EDGE_DISTANCE,
    width,
    height,
  };
}

function getSettingsFile(): string {
  return join(getUserDataFolder(), 'desktop-widget.json');
}

function readSettings(): DesktopWidgetSettings {
  try {
    // A missing file, broken JSON or any value other than `true` all mean off.
    return { visible: JSON.parse(readFileSync(getSettingsFile(), 'utf8')).visible === true };
  } catch {
    return { visible: false };
  }
}

function saveSettings(settings: DesktopWidgetSettings): void {
  try {
    replaceFile(getSettingsFile(), JSON.stringify(settings));
  } catch (error) {
    logError('[desktop-widget] Could not save preference:', error);
    throw new Error('Could not save desktop widget preference.', { cause: error });
  }
}
