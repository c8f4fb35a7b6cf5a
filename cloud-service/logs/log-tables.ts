/**
 * A history item has at most one log, whose row and id last as long as the item. However the row of a part goes, its
 * file is noted for removal in the same transaction.
 */
export const logTables = `
  CREATE TABLE IF NOT EXISTS logs (
    id INTEGER PRIMARY KEY,
    history_id INTEGER NOT NULL UNIQUE REFERENCES history ON DELETE CASCADE,
    state TEXT NOT NULL,
    size INTEGER NOT NULL,
    checksum TEXT NOT NULL,
    disconnected_at TEXT NOT NULL,
    comment TEXT,
    started_at INTEGER NOT NULL,
    revision INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS logs_by_revision ON logs (revision);
  CREATE TABLE IF NOT EXISTS log_parts (
    log_id INTEGER NOT NULL REFERENCES logs ON DELETE CASCADE,
    part_number INTEGER NOT NULL,
    size INTEGER NOT NULL,
    checksum TEXT NOT NULL,
    file TEXT NOT NULL,
    PRIMARY KEY (log_id, part_number)
  ) STRICT;
  CREATE TABLE IF NOT EXISTS discarded_log_files (file TEXT PRIMARY KEY) STRICT;
  CREATE TRIGGER IF NOT EXISTS discard_log_file AFTER DELETE ON log_parts BEGIN
    INSERT INTO discarded_log_files VALUES (old.file);
  END;
  CREATE TABLE IF NOT EXISTS presigning_key (key TEXT NOT NULL) STRICT;
`;
