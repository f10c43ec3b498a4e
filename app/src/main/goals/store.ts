/*
 * Keeps the user's goals in one SQLite table, which is created or brought up to date before the
 * store is handed out. Input passes through cleanInput on its way in, and the upload mix is stored
 * as JSON text; on the way out toGoal turns rows back into goals and fills gaps in old ones. Which
 * goal the dashboard shows is changed apart from the other settings, so saving a goal leaves that
 * as it is.
 */
import type { Database } from 'better-sqlite3';
import { formatLocalDate } from '../../shared/calendar.ts';
import { mapCategories, uploadTotal } from '../../shared/goalProjection.ts';
import { MOST_GOALS, type StoredGoal, type UploadMix } from '../../shared/goals.ts';
import { parseRecord } from '../database/assetDb/helpers.ts';
import { getColumnNames } from '../database/assetDb/rawSchema.ts';
import { inTransaction } from '../database/assetDb/transaction.ts';
import { cleanInput } from './input.ts';

interface GoalRow {
  id: number;
  name: string;
  mode: string;
  metric: string;
  period: StoredGoal['period'];
  target: number | null;
  months: number;
  uploads_per_month: number;
  upload_mix: string;
  start_date: string;
  created_at: string;
  dashboard_visible: number;
}

const CREATE_TABLE = `
  CREATE TABLE IF NOT EXISTS user_goals (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL,
    mode TEXT NOT NULL,
    metric TEXT NOT NULL,
    period TEXT NOT NULL,
    target REAL,
    months INTEGER NOT NULL,
    uploads_per_month INTEGER NOT NULL,
    upload_mix TEXT NOT NULL DEFAULT '{}',
    start_date TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  )`;
/** Columns that tables of older versions lack. */
const LATER_COLUMNS = {
  upload_mix: "TEXT NOT NULL DEFAULT '{}'",
  dashboard_visible: 'INTEGER NOT NULL DEFAULT 0',
};

/**
 * ISO times in UTC sort as text in the order of time; the id decides between goals created in the
 * same millisecond.
 */
const SELECT_GOALS = 'SELECT * FROM user_goals ORDER BY created_at DESC, id DESC';
const INSERT_GOAL = `
  INSERT INTO user_goals (
    name, mode, metric, period, target, months, uploads_per_month, upload_mix, start_date, created_at, updated_at
  ) VALUES (
    @name, @mode, @metric, @period, @target, @months, @uploadsPerMonth, @uploadMix, @startDate, @now, @now
  )`;
/**
 * Leaves out start_date and created_at, so that an edited goal goes on from its first day and
 * keeps its place in the list.
 */
const UPDATE_GOAL = `
  UPDATE user_goals
  SET name = @name, mode = @mode, metric = @metric, period = @period, target = @target, months = @months,
    uploads_per_month = @uploadsPerMonth, upload_mix = @uploadMix, updated_at = @now
  WHERE id = @id`;
/**
 * The check for dashboard_visible = 1 keeps updated_at unchanged on goals that were hidden
 * already.
 */
const HIDE_OTHERS = `
  UPDATE user_goals SET dashboard_visible = 0, updated_at = @now WHERE dashboard_visible = 1 AND id <> @id`;
const SHOW_GOAL = 'UPDATE user_goals SET dashboard_visible = @visible, updated_at = @now WHERE id = @id';

/** The user's goals as they were set. */
export function createGoalsStore(db: Database, now = Date.now) {
  createTable(db);

  /** The newest first. */
  function list(): StoredGoal[] {
    return db.prepare<[], GoalRow>(SELECT_GOALS).all().map(toGoal);
  }

  /** Creates a goal, or changes the one with this id, which keeps its first day. */
  function save(input: Record<string, unknown>, id: number | null = null): number {
    // The mix is taken out because better-sqlite3 can't bind an object as a value; it goes in as
    // text.
    const { uploadsByType, ...settings } = cleanInput(input);
    const time = new Date(now());
    const values = { ...settings, uploadMix: JSON.stringify(uploadsByType), now: time.toISOString() };
    if (id !== null) {
      // Changes and returns before the limit is checked, so that goals can still be edited when
      // the table is full.
      if (db.prepare(UPDATE_GOAL).run({ ...values, id }).changes === 0) throw new Error('Goal not found.');
      return id;
    }
    // Counted before the insert, hence >=: with MOST_GOALS rows there is no room for one more.
    if (db.prepare<[], number>('SELECT COUNT(*) FROM user_goals').pluck().get()! >= MOST_GOALS) {
      throw new Error('You can have up to five goals. Edit or delete a goal before adding another.');
    }
    return Number(db.prepare(INSERT_GOAL).run({ ...values, startDate: formatLocalDate(time) }).lastInsertRowid);
  }

  function remove(id: number): boolean {
    return db.prepare('DELETE FROM user_goals WHERE id = ?').run(id).changes > 0;
  }

  /** The dashboard has room for one: showing a goal hides the other. */
  function setDashboardVisible(id: number, visible: boolean): boolean {
    const values = { id, now: new Date(now()).toISOString() };
    return inTransaction(db, () => {
      if (visible) db.prepare(HIDE_OTHERS).run(values);
      const { changes } = db.prepare(SHOW_GOAL).run({ ...values, visible: Number(visible) });
      // Has to be thrown inside the transaction: by now another goal may have been hidden, and
      // only a rollback brings it back.
      if (changes === 0) throw new Error('Goal not found.');
      return visible;
    });
  }

  return { list, save, remove, setDashboardVisible };
}

function createTable(db: Database): void {
  db.exec(CREATE_TABLE);
  // Read after the table exists. A new table gets columns here as well, since CREATE_TABLE has no
  // dashboard_visible.
  const columns = getColumnNames(db, 'user_goals');
  for (const [name, type] of Object.entries(LATER_COLUMNS)) {
    // SQLite adds a NOT NULL column only with a default that isn't null, so an entry in
    // LATER_COLUMNS that is NOT NULL needs one.
    if (!columns.has(name)) db.exec(`ALTER TABLE user_goals ADD COLUMN ${name} ${type}`);
  }
}

function toGoal(row: GoalRow): StoredGoal {
  return {
    id: row.id,
    name: row.name,
    mode: row.mode === 'uploads' ? 'uploads' : 'outcome',
    metric: row.metric === 'downloads' ? 'downloads' : 'earnings',
    period: row.period,
    target: row.target,
    months: row.months,
    uploadsPerMonth: row.uploads_per_month,
    uploadsByType: savedUploadMix(row),
    dashboardVisible: row.dashboard_visible === 1,
    startDate: row.start_date,
    createdAt: row.created_at,
  };
}

/** Goals of older versions have only a number of uploads and no mix of types: all of these are photos. */
function savedUploadMix({ upload_mix: text, uploads_per_month: uploads }: GoalRow): UploadMix {
  const stored = parseRecord(text);
  // A category that is missing or isn't a number counts as 0, so the mix has them all.
  const mix = mapCategories(category => (typeof stored[category] === 'number' ? stored[category] : 0));
  // A row with the default '{}' and uploads_per_month 8 adds up to 0 and becomes 8 photos; a mix
  // with any uploads stays as stored.
  return uploadTotal(mix) === 0 && uploads > 0 ? { ...mix, photos: uploads } : mix;
}
