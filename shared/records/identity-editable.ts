import type { CredentialsMode } from "./credentials-mode.ts";

/** A user who may not edit a vault may still set their own credentials, unless the record shares its credentials. */
export function isIdentityEditable(
  { is_shared, credentials_mode }: { is_shared: boolean; credentials_mode: CredentialsMode | null },
  areFieldsDisabled: boolean,
): boolean {
  return !(is_shared && credentials_mode === "credentials_sharing" && areFieldsDisabled);
}
