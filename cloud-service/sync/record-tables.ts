/**
 * A record lies with an account or in a vault. A deleted one keeps its row, without a body. `made_as` is the mark of
 * the edit that has created it, `edited_as` that of the last one. The body stands last, as SQLite reads through it to get
 * at what stands behind it.
 */
export const recordTables = `
  CREATE TABLE IF NOT EXISTS records (
    id INTEGER PRIMARY KEY,
    set_name TEXT NOT NULL,
    account_id INTEGER REFERENCES accounts ON DELETE CASCADE,
    vault_id INTEGER REFERENCES vaults ON DELETE CASCADE,
    changed_at INTEGER NOT NULL,
    moved_at INTEGER,
    made_as TEXT,
    edited_as TEXT,
    body TEXT
  ) STRICT;
  CREATE INDEX IF NOT EXISTS records_of_account ON records (account_id, changed_at) WHERE account_id IS NOT NULL;
  CREATE INDEX IF NOT EXISTS records_by_mark_and_set ON records (made_as, set_name) WHERE made_as IS NOT NULL;
  CREATE INDEX IF NOT EXISTS records_of_vault ON records (vault_id, changed_at) WHERE vault_id IS NOT NULL;
  CREATE TABLE IF NOT EXISTS lost_records (
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    id INTEGER NOT NULL,
    set_name TEXT NOT NULL,
    lost_at INTEGER NOT NULL,
    PRIMARY KEY (account_id, id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS lost_records_by_time ON lost_records (account_id, lost_at);
  CREATE TABLE IF NOT EXISTS record_ids (last INTEGER NOT NULL) STRICT;
  INSERT INTO record_ids SELECT 0 WHERE NOT EXISTS (SELECT 1 FROM record_ids);
`;
