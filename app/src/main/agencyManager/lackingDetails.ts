import { shuffle } from '../common/shuffle.ts';
import { getDatabase } from '../database/assetDatabase.ts';
import { getListedAssets, getSourceId } from '../database/assetDb/assetsStore.ts';
import { getLackingNotes, replaceLackingNotes } from '../database/assetDb/lackingNotes.ts';
import { saveInSlices } from '../database/assetDb/slices.ts';
import { normalizePendingAssets } from '../database/normalization/assets/index.ts';
import { DETAILS_NOTES } from '../scraper/items/details.ts';
import { isUrgent, listDue, LONGEST_ASKING_MS, LONGEST_SILENT_ASKING_MS, noteLacking } from '../scraper/lacking.ts';
import { saveItems } from './onlineScan.ts';
import { isCheckDue } from './portfolioCheck.ts';
import type { RefreshRun } from './runSteps.ts';

/** Asks again for the details of files that the site has refused to earlier updates. */
export async function askForDetails(run: RefreshRun): Promise<void> {
  const { agency, reader, scrapeWindow, details, today, clock, report } = run;
  const db = getDatabase();
  const notes = getLackingNotes(db, agency.id, DETAILS_NOTES).filter(({ what }) => !details.wasAsked(what));
  // In another order each time: files whose details never come must not keep the others from theirs.
  const due = listDue(shuffle(notes, clock.random), today);
  if (due.length > 0 && !details.isOver()) await readDue();
  // When the site refuses all, it is asked for no more. They count as refused.
  if (details.isOver()) replaceLackingNotes(db, agency.id, due, noteLacking(due, () => true, due, today));

  async function readDue(): Promise<void> {
    const [list] = await reader.openItemLists(scrapeWindow, agency, clock);
    const [startedAt, dueCount] = [clock.now(), due.length];
    // The rest of the bar belongs to the comparison of all items, which takes longer.
    const isComparisonNext = isCheckDue(agency.id, today);
    while (list && due.length > 0 && !details.isOver()) {
      // What isn't reached is still due with the next update.
      if (clock.now() - startedAt > (isUrgent(due[0]!, today) ? LONGEST_ASKING_MS : LONGEST_SILENT_ASKING_MS)) break;
      if (!isComparisonNext) report('finishing', dueCount - due.length, dueCount);
      const group = due.splice(0, list.groupSize);
      const stored = getListedAssets(agency.id, group.map(({ what }) => what));
      const texts = new Map([...stored].map(([id, item]) => [id, JSON.stringify(item)]));
      for (const { kind, what } of group) {
        const item = stored.get(what);
        if (item && kind === 'coming' && list.lookUp) stored.set(what, await list.lookUp(item));
      }
      const items = await details.complete(list, [...stored.values()]);
      // To save a file says that the site still has it.
      await saveItems(run, items.filter(item => JSON.stringify(item) !== texts.get(getSourceId(item))), saveInSlices);
      // What the site has taken down can be back tomorrow. The comparison of the lists tells what has gone for good.
      replaceLackingNotes(db, agency.id, group, noteLacking(group, () => true, details.listLacking([...stored.keys()]), today));
    }
    await normalizePendingAssets(db, { agencyId: agency.id });
  }
}
