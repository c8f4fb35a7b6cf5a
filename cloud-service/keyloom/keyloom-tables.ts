/**
 * Creates the Keyloom tables, where foreign keys decide what disappears together. Deleting an
 * account takes its identity, and deleting an identity or a device takes the passkeys that hang on
 * it. keyloom_names has no foreign key to the account, so its rows stay. Inserts elsewhere bind
 * values by position, so the column order matters, and a repeated key in one account violates the
 * UNIQUE pair.
 */
export const keyloomTables = `
  -- A name outlives its identity and its account, because servers may still trust the profile at its address.
  CREATE TABLE IF NOT EXISTS keyloom_names (
    username TEXT PRIMARY KEY,
    account_id INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS keyloom_identities (
    account_id INTEGER PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
    username TEXT NOT NULL UNIQUE REFERENCES keyloom_names,
    default_passkey_type TEXT NOT NULL,
    is_setup_completed INTEGER NOT NULL DEFAULT 0,
    ca_public_key TEXT NOT NULL,
    ca_encrypted_private_key TEXT NOT NULL
  ) STRICT;
  -- A passkey without a device is on a security key, and only such a one has a label and metadata.
  CREATE TABLE IF NOT EXISTS keyloom_passkeys (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    account_id INTEGER NOT NULL REFERENCES keyloom_identities ON DELETE CASCADE,
    device_id INTEGER REFERENCES devices ON DELETE CASCADE,
    public_key TEXT NOT NULL,
    certificate TEXT NOT NULL,
    created_at TEXT NOT NULL,
    biometric_type TEXT,
    label TEXT,
    encrypted_metadata TEXT,
    UNIQUE (account_id, public_key)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS keyloom_passkeys_of_device ON keyloom_passkeys (device_id);
`;
