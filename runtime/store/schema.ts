// The desktop reads both files itself, so their names, and those of the tables and columns that it reads, are fixed.

export const historyFile = 'thread_history_1.sqlite'
/**
 * Attached under the name `state` to the connection that opens the history file as `main`, which
 * is why the statements below carry these two prefixes. It holds the projects, the threads, their
 * dynamic tools and the fork receipts, while turns, items and the rest of a thread's data are in
 * the history. A missing file is created empty when the database opens, so under another name an
 * existing home would start without its projects and threads, and with no error to tell of it.
 */
export const stateFile = 'state_5.sqlite'
/** A store of an earlier version gets what it lacks. */
export const schemaVersion = 2

/**
 * Run as a whole, in one transaction, when either file's `user_version` is below `schemaVersion`.
 * Should a crash leave one file behind, the next opening runs it again, so each statement must
 * bear repeating. `IF NOT EXISTS` sees to that, but also leaves an existing table as it is: a
 * column added here reaches new files only, and older ones need an `ALTER TABLE`. A change also
 * needs a higher version, or existing homes never run it. The partial unique index `running_turns`
 * allows a thread one turn in progress, even when two processes try to start one.
 */
export const schema = `
CREATE TABLE IF NOT EXISTS state.projects (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  roots TEXT NOT NULL,
  metadata TEXT NOT NULL DEFAULT '{}',
  position INTEGER NOT NULL,
  idempotency_key TEXT NOT NULL UNIQUE,
  updated_at_ms INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS state.threads (
  id TEXT PRIMARY KEY,
  project_id TEXT,
  cwd TEXT NOT NULL,
  name TEXT,
  title TEXT,
  first_user_message TEXT NOT NULL DEFAULT '',
  has_user_event INTEGER NOT NULL DEFAULT 0,
  tokens_used INTEGER NOT NULL DEFAULT 0,
  history_mode TEXT NOT NULL DEFAULT 'paginated',
  originator TEXT NOT NULL,
  archived INTEGER NOT NULL DEFAULT 0,
  archived_at INTEGER,
  parent_thread_id TEXT,
  agent_path TEXT,
  forked_from_id TEXT,
  settings TEXT NOT NULL,
  created_at_ms INTEGER NOT NULL,
  updated_at_ms INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS state.threads_by_parent ON threads (parent_thread_id, updated_at_ms, id);
CREATE INDEX IF NOT EXISTS state.threads_by_project
  ON threads (project_id, parent_thread_id, archived, updated_at_ms, id);

CREATE TABLE IF NOT EXISTS state.thread_dynamic_tools (
  thread_id TEXT NOT NULL,
  position INTEGER NOT NULL,
  name TEXT NOT NULL,
  definition TEXT NOT NULL,
  PRIMARY KEY (thread_id, position)
);

CREATE TABLE IF NOT EXISTS state.fork_receipts (
  operation_id TEXT PRIMARY KEY,
  source_thread_id TEXT NOT NULL,
  thread_id TEXT,
  status TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS main.thread_turns (
  thread_id TEXT NOT NULL,
  ordinal INTEGER NOT NULL,
  id TEXT NOT NULL,
  root_turn_id TEXT,
  status TEXT NOT NULL,
  owner TEXT NOT NULL,
  settings TEXT NOT NULL,
  error TEXT,
  recovery_generation INTEGER NOT NULL DEFAULT 0,
  started_at_ms INTEGER NOT NULL,
  completed_at_ms INTEGER,
  PRIMARY KEY (thread_id, ordinal),
  UNIQUE (thread_id, id)
);
CREATE UNIQUE INDEX IF NOT EXISTS main.running_turns ON thread_turns (thread_id) WHERE status = 'inProgress';

CREATE TABLE IF NOT EXISTS main.thread_items (
  thread_id TEXT NOT NULL,
  ordinal INTEGER NOT NULL,
  turn_id TEXT NOT NULL,
  id TEXT NOT NULL,
  status TEXT NOT NULL,
  client_id TEXT,
  user_text TEXT,
  item TEXT NOT NULL,
  PRIMARY KEY (thread_id, ordinal),
  UNIQUE (thread_id, id)
);
CREATE INDEX IF NOT EXISTS main.items_by_turn ON thread_items (thread_id, turn_id, ordinal);
CREATE INDEX IF NOT EXISTS main.user_texts ON thread_items (thread_id, user_text) WHERE user_text IS NOT NULL;
CREATE UNIQUE INDEX IF NOT EXISTS main.user_messages ON thread_items (thread_id, client_id) WHERE client_id IS NOT NULL;

CREATE TABLE IF NOT EXISTS main.thread_inbox (
  id INTEGER PRIMARY KEY,
  thread_id TEXT NOT NULL,
  turn_id TEXT NOT NULL,
  item_id TEXT,
  input TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS main.inbox_by_thread ON thread_inbox (thread_id);

CREATE TABLE IF NOT EXISTS main.thread_conversation (
  thread_id TEXT NOT NULL,
  ordinal INTEGER NOT NULL,
  turn_id TEXT NOT NULL,
  type TEXT NOT NULL,
  entry TEXT NOT NULL,
  PRIMARY KEY (thread_id, ordinal)
);
CREATE INDEX IF NOT EXISTS main.restarts ON thread_conversation (thread_id, ordinal) WHERE type = 'restart';

CREATE TABLE IF NOT EXISTS main.thread_history_projection_state (
  thread_id TEXT PRIMARY KEY,
  next_rollout_byte_offset INTEGER NOT NULL,
  next_rollout_ordinal INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS main.control_receipts (
  thread_id TEXT NOT NULL,
  client_action_id TEXT NOT NULL,
  target_thread_id TEXT NOT NULL,
  status TEXT NOT NULL,
  owner TEXT NOT NULL,
  PRIMARY KEY (thread_id, client_action_id)
);

PRAGMA state.user_version = ${schemaVersion};
PRAGMA main.user_version = ${schemaVersion};
`

/** Every table that holds rows of a thread under the column `thread_id`. */
export const tablesOfThread = [
  'thread_turns',
  'thread_items',
  'thread_inbox',
  'thread_conversation',
  'thread_history_projection_state',
  'control_receipts',
  'thread_dynamic_tools',
]
