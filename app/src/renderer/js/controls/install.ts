import { fillAgencyLists } from './agencyLists.ts';
import { installDialogs } from './dialogs.ts';
import { fillExportMenus } from './exportMenus.ts';
import { installLines } from './lines.ts';
import { installMenus } from './menus.ts';
import { installTips } from './tips.ts';

/** The controls that need nothing of a page but their markup. */
export function installControls(): void {
  fillAgencyLists();
  fillExportMenus();
  installMenus();
  installLines();
  installDialogs();
  installTips();
}
