import { countRevision } from "./history-revision.ts";

/**
 * An item belongs to its vault, whatever becomes of the account that made it, or without a vault to that account. A
 * deleted item keeps its row, without a body. One that went together with its vault is remembered in `gone_history` for
 * the vault's readers.
 */
export const historyTables = `
  CREATE TABLE IF NOT EXISTS history (
    id INTEGER PRIMARY KEY,
    account_id INTEGER NOT NULL,
    device_id INTEGER NOT NULL,
    local_id INTEGER,
    timestamp TEXT NOT NULL,
    host INTEGER,
    revision INTEGER NOT NULL,
    body TEXT,
    vault_id INTEGER REFERENCES vaults ON DELETE CASCADE,
    UNIQUE (device_id, local_id, timestamp)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS history_by_revision ON history (account_id, revision);
  CREATE INDEX IF NOT EXISTS history_by_host ON history (account_id, host, timestamp);
  CREATE INDEX IF NOT EXISTS history_of_vault ON history (vault_id, revision);
  CREATE INDEX IF NOT EXISTS history_devices ON history (vault_id, device_id);
  CREATE TRIGGER IF NOT EXISTS remove_personal_history AFTER DELETE ON accounts BEGIN
    DELETE FROM history WHERE account_id = old.id AND vault_id IS NULL;
  END;
  CREATE TABLE IF NOT EXISTS history_revision (last INTEGER NOT NULL) STRICT;
  INSERT INTO history_revision SELECT 0 WHERE NOT EXISTS (SELECT 1 FROM history_revision);
  CREATE TABLE IF NOT EXISTS history_revision_gaps (after INTEGER PRIMARY KEY, before INTEGER NOT NULL) STRICT;
  CREATE TABLE IF NOT EXISTS gone_history (
    id INTEGER PRIMARY KEY,
    vault_id INTEGER NOT NULL,
    revision INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS gone_history_of_vault ON gone_history (vault_id, revision);
  CREATE TRIGGER IF NOT EXISTS remember_gone_history AFTER DELETE ON history WHEN old.vault_id IS NOT NULL BEGIN
    ${countRevision};
    INSERT INTO gone_history SELECT old.id, old.vault_id, last FROM history_revision;
  END;
  CREATE TABLE IF NOT EXISTS history_access (
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    vault_id INTEGER NOT NULL,
    can_view INTEGER NOT NULL,
    revision INTEGER NOT NULL,
    PRIMARY KEY (account_id, vault_id)
  ) STRICT, WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS device_addresses (
    device_id INTEGER PRIMARY KEY REFERENCES devices ON DELETE CASCADE,
    address TEXT NOT NULL
  ) STRICT;
`;
