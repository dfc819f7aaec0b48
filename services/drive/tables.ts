/**
 * The SQLite schema of the drive. A node's place is its parent folder, or its owner at the top
 * level; the unique index on names needs that, because SQLite treats NULL parents as distinct and
 * would let top-level names repeat. Only active and pending nodes hold their name, so a recycled
 * one frees it. is_file is 0 for folders and 1 for files, which puts folders first in
 * drive_listing. The key of drive_grants allows one row per node and user.
 */
export const driveTables = `
  CREATE TABLE drive_nodes (
    id TEXT PRIMARY KEY, owner_id INTEGER NOT NULL REFERENCES accounts, parent_id TEXT REFERENCES drive_nodes,
    name TEXT NOT NULL, kind TEXT NOT NULL, status TEXT NOT NULL, version_id TEXT, size_bytes INTEGER NOT NULL,
    content_md5 TEXT, acl_revision INTEGER NOT NULL, updated_at INTEGER NOT NULL,
    is_file INTEGER AS (kind = 'file'), place TEXT AS (ifnull(parent_id, owner_id)));
  CREATE UNIQUE INDEX drive_names ON drive_nodes (place, name) WHERE status IN ('active', 'pending');
  CREATE INDEX drive_listing ON drive_nodes (place, status, is_file, name, id);
  CREATE INDEX drive_bins ON drive_nodes (owner_id) WHERE status = 'recycled';
  CREATE TABLE drive_versions (
    id TEXT PRIMARY KEY, node_id TEXT NOT NULL REFERENCES drive_nodes, owner_id INTEGER NOT NULL,
    uploader_id INTEGER NOT NULL, is_first INTEGER NOT NULL, follows_id TEXT, status TEXT NOT NULL,
    size_bytes INTEGER NOT NULL, content_md5 TEXT NOT NULL, layout TEXT, expires_at INTEGER NOT NULL);
  CREATE INDEX drive_versions_by_node ON drive_versions (node_id);
  CREATE INDEX drive_reservations ON drive_versions (expires_at) WHERE status = 'pending';
  CREATE TABLE drive_usage (
    owner_id INTEGER PRIMARY KEY REFERENCES accounts, stored_bytes INTEGER NOT NULL, reserved_bytes INTEGER NOT NULL);
  CREATE TABLE drive_grants (
    node_id TEXT NOT NULL REFERENCES drive_nodes, user_id INTEGER NOT NULL REFERENCES accounts,
    permission TEXT NOT NULL, status TEXT NOT NULL, PRIMARY KEY (node_id, user_id));
  CREATE INDEX drive_grants_by_user ON drive_grants (user_id);
  CREATE TABLE drive_operations (
    account_id INTEGER NOT NULL REFERENCES accounts, id TEXT NOT NULL, fingerprint TEXT NOT NULL,
    node_id TEXT NOT NULL REFERENCES drive_nodes, version_id TEXT, PRIMARY KEY (account_id, id))`
