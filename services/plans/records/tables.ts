/**
 * Defines the planner's SQLite tables. Plans and runs keep their whole object as JSON in `record`,
 * and the columns beside it are copies for filtering, which the stores must write together with
 * it. `seq` gives the order of insertion and serves as the page cursor. Some constraints carry
 * logic: a second occurrence with the same plan and cause is ignored on insert, and so is a
 * repeated event. `waiting_occurrences` is named in a query through INDEXED BY, which fails
 * without that index. Rows of `plan_revisions` and `plan_used_events` are inserted without column
 * names, so their column order matters.
 */
export const planTables = `
  CREATE TABLE plan_revisions (
    account_id INTEGER PRIMARY KEY REFERENCES accounts, revision INTEGER NOT NULL, targets_hash TEXT);

  CREATE TABLE plans (
    seq INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, account_id INTEGER NOT NULL REFERENCES accounts,
    status TEXT NOT NULL, search_text TEXT NOT NULL, next_due_at INTEGER, watched_host_id TEXT, record TEXT NOT NULL);
  CREATE INDEX listed_plans ON plans (account_id, seq) WHERE status != 'deleted';
  CREATE INDEX due_plans ON plans (next_due_at) WHERE next_due_at IS NOT NULL;
  CREATE INDEX watching_plans ON plans (watched_host_id) WHERE watched_host_id IS NOT NULL;

  CREATE TABLE plan_occurrences (
    id TEXT PRIMARY KEY, plan_id TEXT NOT NULL REFERENCES plans (id), cause TEXT NOT NULL,
    scheduled_at INTEGER NOT NULL, state TEXT, reason TEXT, run_id TEXT, waits_until INTEGER, UNIQUE (plan_id, cause));
  CREATE INDEX occurrences_by_time ON plan_occurrences (plan_id, scheduled_at);
  CREATE INDEX waiting_occurrences ON plan_occurrences (waits_until) WHERE waits_until IS NOT NULL;
  CREATE TABLE plan_used_events (
    plan_id TEXT NOT NULL REFERENCES plans (id), event_id TEXT NOT NULL, PRIMARY KEY (plan_id, event_id));

  CREATE TABLE plan_runs (
    seq INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, plan_id TEXT NOT NULL REFERENCES plans (id),
    account_id INTEGER NOT NULL, is_open INTEGER NOT NULL, record TEXT NOT NULL);
  CREATE INDEX runs_of_plans ON plan_runs (plan_id, seq);
  CREATE INDEX open_plan_runs ON plan_runs (account_id) WHERE is_open;

  CREATE TABLE plan_started_computers (computer_id TEXT PRIMARY KEY, plan_id TEXT NOT NULL, epoch INTEGER NOT NULL);

  CREATE TABLE plan_proposals (
    id TEXT PRIMARY KEY, account_id INTEGER NOT NULL REFERENCES accounts, config TEXT NOT NULL,
    expires_at INTEGER NOT NULL, state TEXT NOT NULL DEFAULT 'pending', plan_id TEXT);

  CREATE TABLE plan_migrations (
    id TEXT PRIMARY KEY, account_id INTEGER NOT NULL REFERENCES accounts, plan_id TEXT NOT NULL,
    installation_id TEXT NOT NULL, legacy_plan_id TEXT NOT NULL, node_id TEXT, proof_hash TEXT NOT NULL,
    source TEXT NOT NULL, source_hash TEXT NOT NULL, state TEXT NOT NULL,
    UNIQUE (account_id, installation_id, legacy_plan_id))`
