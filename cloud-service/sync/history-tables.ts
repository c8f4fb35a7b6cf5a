import type { DatabaseSync } from "node:sqlite";
import { hasColumn } from "./has-column.ts";
import { countRevision } from "./history-revision.ts";

/**
 * An item belongs to its vault, whatever becomes of the account that made it, or without a vault to that account. A
 * deleted item keeps its row, without a body. One that went together with its vault is remembered in `gone_history` for
 * the vault's readers.
 */
const itemColumns = `(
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
) STRICT`;

const historyTables = `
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

/** In older databases, a vault's items still went together with the account that had made them. */
const takeOverItems = `
  CREATE TABLE new_history ${itemColumns};
  INSERT INTO new_history SELECT id, account_id, device_id, local_id, timestamp, host, revision, body, vault_id FROM history;
  DROP TABLE history;
  ALTER TABLE new_history RENAME TO history;
`;

/** Items from the time when the history was kept by account alone move into their vaults. */
export function createHistoryTables(connection: DatabaseSync): void {
  connection.exec(`CREATE TABLE IF NOT EXISTS history ${itemColumns}`);
  if (!hasColumn(connection, "history", "vault_id")) {
    connection.exec(`
      ALTER TABLE history ADD COLUMN vault_id INTEGER REFERENCES vaults ON DELETE CASCADE;
      UPDATE history SET vault_id = (SELECT id FROM vaults WHERE key_id = body ->> 'encrypted_with');
    `);
  }
  const goesWithAccount = `SELECT 1 FROM pragma_foreign_key_list('history') WHERE "table" = 'accounts'`;
  if (connection.prepare(goesWithAccount).get()) connection.exec(takeOverItems);
  connection.exec(historyTables);
  // Each account had a counter of its own, and its devices will ask for what came after that.
  if (hasColumn(connection, "accounts", "history_revision")) {
    connection.exec(`
      UPDATE history_revision SET last = (SELECT coalesce(max(history_revision), 0) FROM accounts);
      ALTER TABLE accounts DROP COLUMN history_revision;
    `);
  }
}
