/**
 * Holds the SQL that creates the tables for papers and their labels, files and annotations. With
 * foreign keys enforced, deleting a paper also deletes its label links, files and annotations, and
 * deleting a file takes its annotations along. The reference to a drive node has no cascade, so a
 * node can't go while a file row points to it. A label name is unique within its account and kind.
 */
export const literatureTables = `
  CREATE TABLE papers (
    id TEXT PRIMARY KEY, account_id INTEGER NOT NULL REFERENCES accounts, fields TEXT NOT NULL,
    is_favorite INTEGER NOT NULL DEFAULT 0, reading_state TEXT,
    note TEXT NOT NULL DEFAULT '', note_version INTEGER NOT NULL DEFAULT 0);
  CREATE INDEX papers_by_account ON papers (account_id);
  CREATE TABLE labels (
    id TEXT PRIMARY KEY, account_id INTEGER NOT NULL REFERENCES accounts, kind TEXT NOT NULL, name TEXT NOT NULL,
    UNIQUE (account_id, kind, name));
  CREATE TABLE paper_labels (
    paper_id TEXT NOT NULL REFERENCES papers ON DELETE CASCADE,
    label_id TEXT NOT NULL REFERENCES labels ON DELETE CASCADE, PRIMARY KEY (paper_id, label_id));
  CREATE INDEX papers_by_label ON paper_labels (label_id);
  CREATE TABLE paper_files (
    id TEXT PRIMARY KEY, paper_id TEXT NOT NULL REFERENCES papers ON DELETE CASCADE,
    node_id TEXT NOT NULL REFERENCES drive_nodes, name TEXT NOT NULL, is_linked INTEGER NOT NULL DEFAULT 1,
    UNIQUE (paper_id, node_id));
  CREATE TABLE annotations (
    id TEXT PRIMARY KEY, paper_id TEXT NOT NULL REFERENCES papers ON DELETE CASCADE,
    file_id TEXT NOT NULL REFERENCES paper_files ON DELETE CASCADE, page_idx INTEGER NOT NULL,
    quote_text TEXT NOT NULL, comment_text TEXT NOT NULL);
  CREATE INDEX annotations_by_paper ON annotations (paper_id)`
