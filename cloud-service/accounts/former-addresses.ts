/**
 * An account has the address that its user has chosen last. The one before it is kept until the new one is confirmed:
 * others go on seeing it, and the user can still log in with it. It gives nobody else a say in the account, and is free
 * for a new one, so several accounts may have had the same.
 */
export const formerAddressTables = `
  CREATE TABLE IF NOT EXISTS former_addresses (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    account_id INTEGER NOT NULL UNIQUE REFERENCES accounts ON DELETE CASCADE,
    email TEXT NOT NULL COLLATE NOCASE,
    is_confirmed INTEGER NOT NULL
  ) STRICT;
  CREATE VIEW IF NOT EXISTS people AS
    SELECT accounts.id, full_name, deleted_at, coalesce(former.email, accounts.email) AS email,
    coalesce(former.is_confirmed, is_email_confirmed) AS is_email_confirmed
    FROM accounts LEFT JOIN former_addresses AS former ON account_id = accounts.id;
`;
