/** Keys are sealed by their users' devices, and tokens are hashes. */
export const teamTables = `
  CREATE TABLE IF NOT EXISTS enterprises (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL,
    domain TEXT NOT NULL UNIQUE COLLATE NOCASE,
    logo TEXT NOT NULL,
    location TEXT NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS teams (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    owner_id INTEGER NOT NULL UNIQUE REFERENCES accounts ON DELETE CASCADE,
    name TEXT NOT NULL,
    two_factor_auth INTEGER NOT NULL DEFAULT 0,
    realtime_collaboration INTEGER NOT NULL DEFAULT 1,
    clock INTEGER NOT NULL DEFAULT 0,
    enterprise_id INTEGER REFERENCES enterprises,
    location TEXT
  ) STRICT;
  CREATE TABLE IF NOT EXISTS team_members (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    account_id INTEGER NOT NULL UNIQUE REFERENCES accounts ON DELETE CASCADE,
    team_id INTEGER NOT NULL REFERENCES teams ON DELETE CASCADE,
    joined_as TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS team_members_of ON team_members (team_id);
  CREATE TABLE IF NOT EXISTS invitations (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    team_id INTEGER NOT NULL REFERENCES teams ON DELETE CASCADE,
    email TEXT NOT NULL COLLATE NOCASE,
    role TEXT NOT NULL,
    UNIQUE (team_id, email)
  ) STRICT;
  CREATE TABLE IF NOT EXISTS invitation_links (
    token_hash TEXT PRIMARY KEY,
    invitation_id INTEGER NOT NULL REFERENCES invitations ON DELETE CASCADE,
    sent_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS invitation_links_of ON invitation_links (invitation_id);
  CREATE TABLE IF NOT EXISTS team_links (
    token_hash TEXT PRIMARY KEY,
    account_id INTEGER NOT NULL REFERENCES team_members (account_id) ON DELETE CASCADE
  ) STRICT;
  CREATE INDEX IF NOT EXISTS team_links_of ON team_links (account_id);
  CREATE TABLE IF NOT EXISTS declined_accounts (
    account_id INTEGER PRIMARY KEY REFERENCES accounts ON DELETE CASCADE
  ) STRICT;
  CREATE TABLE IF NOT EXISTS page_tokens (
    token_hash TEXT PRIMARY KEY,
    session TEXT NOT NULL REFERENCES sessions ON DELETE CASCADE,
    purpose TEXT NOT NULL,
    expires_at INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS vaults (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    team_id INTEGER NOT NULL REFERENCES teams ON DELETE CASCADE,
    name TEXT NOT NULL,
    is_default INTEGER NOT NULL,
    key_id INTEGER NOT NULL UNIQUE,
    keeps_logs INTEGER NOT NULL DEFAULT 1,
    UNIQUE (team_id, name)
  ) STRICT;
  CREATE TABLE IF NOT EXISTS personal_vaults (
    account_id INTEGER PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
    keeps_logs INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS participants (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    vault_id INTEGER NOT NULL REFERENCES vaults ON DELETE CASCADE,
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    role TEXT NOT NULL,
    encrypted_key TEXT,
    sealed_by TEXT,
    readable_since INTEGER NOT NULL,
    UNIQUE (vault_id, account_id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS participants_of ON participants (account_id);
  CREATE TABLE IF NOT EXISTS avatars (
    account_id INTEGER PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
    picture BLOB NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS device_keys (
    device_id INTEGER PRIMARY KEY REFERENCES devices ON DELETE CASCADE,
    public_key TEXT NOT NULL
  ) STRICT;
`;
