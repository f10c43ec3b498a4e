import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

import type { AgencyId } from '../../app/src/shared/agencies.ts';
import { DAY_MS } from '../../app/src/shared/calendar.ts';
import { type Item, getStage } from '../sites/contributor.ts';
import { drawHabits, takeOnHabits } from '../sites/habits.ts';
import { startRefreshes } from '../support/agencyRefresh.ts';

const DAYS = Number(process.env.DAYS ?? 182);
/** On this day the contributor goes on holiday. */
const HOLIDAY = Math.round(DAYS / 2);
const HOLIDAY_DAYS = 21;
/** Changed items are noticed at the next monthly check of the portfolio, which can take some updates. */
const NOTICED_AFTER_MS = 42 * DAY_MS;
/** After so many days with its habits, nobody hears of what the site doesn't show. */
const TOLD_DAYS = 3;
/** The agencies whose lists show keywords. */
const WITH_KEYWORDS: AgencyId[] = ['adobe', 'shutterstock'];
/** Those whose lists need not show titles: new ones can stay unnoticed. */
const WITHOUT_TITLES: AgencyId[] = ['depositphotos'];

interface StoredItem {
  source_id: string;
  title: string;
  keywords: string;
  /** At Getty Images nothing until the item has been seen on the public site. */
  status: string | null;
}

/**
 * Half a year of daily updates, with a holiday. Files come hundreds at a time, reviews end in any order, titles and keywords
 * change, and items are taken down. The site has some habits, drawn by chance or named by the environment variable `HABIT`.
 * Then the store has to equal the agency's books.
 */
export async function liveHalfYear(agencyId: AgencyId): Promise<void> {
  const { site, signIn, refresh, passDays } = await startRefreshes(agencyId, {
    since: '2025-05-01', now: Date.parse('2025-08-01T10:00Z'), uploadDays: 28, changed: 0.1, salesPerFile: 0.5,
    // Visitors of Getty's site see only the beginning of a large portfolio.
    filesPerWeek: agencyId === 'getty' ? 12 : 120,
  });
  const { getDatabase } = await import('../../app/src/main/database/assetDatabase.ts');
  const { compareBooks } = await import('../support/books.ts');

  const listOnline = (): Map<string, Item> => {
    const { now, getAccount } = site.contributor;
    const online = getAccount(agencyId).items.filter(item => getStage(item, now) === 'online');
    return new Map(online.map(item => [String(item.id), item]));
  };
  const listStored = (): StoredItem[] => getDatabase().prepare<[], StoredItem>(`
    SELECT source_id, COALESCE(title, '') AS title, keywords, status FROM assets
    WHERE gone_since IS NULL AND source_id NOT GLOB '__*'`).all();
  /**
   * The items that are online and not stored: after an update there must be none. But Dreamstime shows only some of the files in
   * review. What comes online below the newest is found when all items are compared.
   */
  const findMissing = (): string[] => {
    const storedIds = new Set(listStored().map(item => item.source_id));
    const latest = site.contributor.now - (agencyId === 'dreamstime' ? NOTICED_AFTER_MS : 0);
    return [...listOnline()].filter(([id, { reviewedAt }]) => !storedIds.has(id) && reviewedAt <= latest).map(([id]) => id);
  };

  const names = process.env.HABIT?.split(',') ?? drawHabits(agencyId);
  const life = `${DAYS} days of updates from a site with ${names.join(' and ')}`;
  test(`after ${life}, every item and every sale equals the books of ${agencyId}`, async () => {
    const { log } = console;
    for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});
    await signIn();
    // What an agency takes back on the last day could still be stored.
    const settledAt = site.contributor.now + (DAYS + HOLIDAY_DAYS - 2) * DAY_MS;
    const habits = takeOnHabits(site, agencyId, names, { settledAt });
    for (let day = 0; day <= DAYS; day += 1) {
      habits.beginDay();
      const { success, message } = await refresh();
      assert.deepEqual([success, findMissing()], [true, []], `day ${day}: ${message}`);
      if (day >= TOLD_DAYS) assert.equal(message, undefined, `day ${day}`);
      if (day % 10 === 0) log(`${agencyId}: day ${day} of ${DAYS}`);
      if (day < DAYS) passDays(day === HOLIDAY ? HOLIDAY_DAYS : 1);
    }

    const { now, getAccount } = site.contributor;
    const [online, stored] = [listOnline(), listStored()];
    const justTakenDown = new Set(getAccount(agencyId).takenDown
      .filter(({ takenDownAt }) => takenDownAt > now - NOTICED_AFTER_MS)
      .map(({ id }) => String(id)));
    const left = stored.filter(({ source_id: id }) => !online.has(id) && !justTakenDown.has(id));
    // What was taken down before visitors could see it stays: nothing tells it from what is still to come.
    assert.deepEqual(left.filter(({ status }) => agencyId !== 'getty' || status !== null), []);
    const outdated = stored.filter(({ source_id: id, title, keywords }) => {
      const file = online.get(id)?.file;
      if (!file || (file.editedAt ?? 0) > now - NOTICED_AFTER_MS) return false;
      // A file without a title goes by its description.
      const isRenamed = file.title !== '' && title !== file.title && !WITHOUT_TITLES.includes(agencyId);
      return isRenamed || (WITH_KEYWORDS.includes(agencyId) && keywords.includes('revised') !== Boolean(file.editedAt));
    });
    assert.deepEqual(outdated, []);

    assert.deepEqual(compareBooks(agencyId, site, entry => entry.startsWith('file')), []);
  });
}
