/*
 * Keeps notifications, their settings and the memory of the rules in three SQLite tables, which
 * are created when the store is. Rules add events under a key, and the table's UNIQUE constraint
 * decides whether an event is new. What rules remember lies apart from the history, so clearing
 * the history leaves it alone. Settings pass through mergeSettings on the way out, not on the way
 * in. Times come from the `now` that was passed in.
 */
import { randomUUID } from 'node:crypto';
import type { Database } from 'better-sqlite3';

import type {
  NotificationItem, NotificationList, NotificationSettings, NotificationType,
} from '../../shared/notifications.ts';
import { numberValue } from '../common/numbers.ts';
import { parseJson, parseRecord } from '../database/assetDb/helpers.ts';
import { letOthersWork } from '../database/assetDb/slices.ts';
import { mergeSettings } from './settings.ts';

export interface NewNotification {
  type: NotificationType;
  /** What has happened: the same event is never stored twice. */
  eventKey: string;
  title: string;
  body: string;
  route?: string | null;
  data?: Record<string, unknown>;
}

/**
 * A row as SQLite returns it, with the column names of CREATE_TABLES; toItem gives it the names
 * that pages use.
 */
interface NotificationRow {
  id: string;
  type: NotificationType;
  title: string;
  body: string;
  route: string | null;
  data_json: string | null;
  created_at: string;
  read_at: string | null;
}

const DEFAULT_LIMIT = 100;
const MOST_LISTED = 500;

/**
 * The CHECK allows a single row of settings, which SAVE_SETTINGS overwrites. INSERT_NOTIFICATION
 * names event_key in its ON CONFLICT, so that column must stay UNIQUE or the statement fails.
 */
const CREATE_TABLES = `
  CREATE TABLE IF NOT EXISTS notification_settings (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    settings_json TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS notifications (
    id TEXT PRIMARY KEY,
    type TEXT NOT NULL,
    event_key TEXT NOT NULL UNIQUE,
    title TEXT NOT NULL,
    body TEXT NOT NULL,
    route TEXT,
    data_json TEXT,
    created_at TEXT NOT NULL,
    read_at TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_notifications_created ON notifications (created_at DESC);
  CREATE TABLE IF NOT EXISTS notification_state (
    key TEXT PRIMARY KEY,
    value_json TEXT NOT NULL,
    updated_at TEXT NOT NULL
  )`;

const SELECT_SETTINGS = 'SELECT settings_json FROM notification_settings WHERE id = 1';
const SAVE_SETTINGS = `
  INSERT INTO notification_settings (id, settings_json, updated_at) VALUES (1, @settings, @now)
  ON CONFLICT (id) DO UPDATE SET settings_json = excluded.settings_json, updated_at = excluded.updated_at`;
/**
 * A repeated event leaves the stored row as it is, with its first text, time and read mark.
 */
const INSERT_NOTIFICATION = `
  INSERT INTO notifications (id, type, event_key, title, body, route, data_json, created_at)
  VALUES (@id, @type, @eventKey, @title, @body, @route, @data, @now)
  ON CONFLICT (event_key) DO NOTHING`;
const SELECT_STATE = 'SELECT value_json FROM notification_state WHERE key = ?';
const SET_STATE = `
  INSERT INTO notification_state (key, value_json, updated_at) VALUES (@key, @value, @now)
  ON CONFLICT (key) DO UPDATE SET value_json = excluded.value_json, updated_at = excluded.updated_at`;
// Several can have been created within the same millisecond.
const SELECT_NEWEST = 'SELECT * FROM notifications ORDER BY created_at DESC, rowid DESC LIMIT ?';
const COUNT_UNREAD = 'SELECT COUNT(*) FROM notifications WHERE read_at IS NULL';
const MARK_READ = 'UPDATE notifications SET read_at = @now WHERE read_at IS NULL AND (@id IS NULL OR id = @id)';
/**
 * Compares the beginning as plain text. With LIKE, an underscore or percent sign in a key would
 * match other characters: the start 'a_' finds 'a_1' here, but not 'ab1'.
 */
const MARK_EVENTS_READ = `
  UPDATE notifications SET read_at = @now
  WHERE read_at IS NULL AND substr(event_key, 1, length(@start)) = @start`;

export type NotificationStore = ReturnType<typeof createNotificationStore>;

/** The history of notifications, the user's settings for them, and what their rules remember. */
export function createNotificationStore(db: Database, now = Date.now) {
  db.exec(CREATE_TABLES);
  // ISO times in UTC sort as text in the order of time, which SELECT_NEWEST and its index rely on.
  const getTime = (): string => new Date(now()).toISOString();

  // Read from the database on every call, so a saved change counts at once. Settings that were
  // stored without some field get its default here.
  function getSettings(): NotificationSettings {
    return mergeSettings(parseJson(db.prepare(SELECT_SETTINGS).pluck().get()));
  }

  // Replaces all settings with what is given; a partial object would not be merged with the stored
  // one.
  function saveSettings(settings: NotificationSettings): void {
    db.prepare(SAVE_SETTINGS).run({ settings: JSON.stringify(settings), now: getTime() });
  }

  /** False when the event is known already. */
  function add({ type, eventKey, title, body, route = null, data = {} }: NewNotification): boolean {
    const row = { id: randomUUID(), type, eventKey, title, body, route, data: JSON.stringify(data), now: getTime() };
    // The insert changes one row for a new event and none for a known key, so the count is the
    // answer.
    return db.prepare(INSERT_NOTIFICATION).run(row).changes > 0;
  }

  function list(limit?: unknown): NotificationList {
    // A missing limit or 0 gives 100, -3 gives 1 and 2000 gives 500. `unread` counts the whole
    // table, so it can be higher than the number of items listed.
    const most = Math.min(Math.max(Math.trunc(numberValue(limit)) || DEFAULT_LIMIT, 1), MOST_LISTED);
    return {
      unread: db.prepare<[], number>(COUNT_UNREAD).pluck().get()!,
      items: db.prepare<[number], NotificationRow>(SELECT_NEWEST).all(most).map(toItem),
    };
  }

  /** Without an id all of them. The first time of reading stays. */
  function markRead(id: string | null): void {
    db.prepare(MARK_READ).run({ id, now: getTime() });
  }

  /** For events that are over: all whose keys begin with this text. */
  function markEventsRead(start: string): void {
    db.prepare(MARK_EVENTS_READ).run({ start, now: getTime() });
  }

  // The event keys go with the rows, so a cleared event can be added again. A rule that must not
  // repeat itself has to remember that with setState, as createOnce does.
  function clear(): void {
    db.prepare('DELETE FROM notifications').run();
  }

  /** What a rule remembers; null when there is nothing. */
  function getState(key: string): unknown {
    return parseJson(db.prepare(SELECT_STATE).pluck().get(key));
  }

  function setState(key: string, value: unknown): void {
    // The value has to have a JSON form: undefined has none, and the column takes no NULL.
    db.prepare(SET_STATE).run({ key, value: JSON.stringify(value), now: getTime() });
  }

  /** Remembers values that are JSON already. They can be long: other work gets its turn after each. */
  async function setTexts(texts: Record<string, string>): Promise<void> {
    // Each text is written by itself, so work that runs in between can find some keys new and
    // others still old. The texts are not checked here, though getState will parse them.
    const set = db.prepare(SET_STATE);
    for (const [key, value] of Object.entries(texts)) {
      set.run({ key, value, now: getTime() });
      await letOthersWork(db);
    }
  }

  return { getState, setState, setTexts, getSettings, saveSettings, add, list, markRead, markEventsRead, clear };
}

function toItem(row: NotificationRow): NotificationItem {
  return {
    id: row.id,
    type: row.type,
    title: row.title,
    body: row.body,
    route: row.route,
    data: parseRecord(row.data_json),
    createdAt: row.created_at,
    read: row.read_at !== null,
  };
}
