import type { CredentialsMode } from "./credentials-mode.ts";

/** Whoever may not edit a vault may still set own credentials, unless those of the record are shared with it. */
export function isIdentityEditable(
  { is_shared, credentials_mode }: { is_shared: boolean; credentials_mode: CredentialsMode | null },
  areFieldsDisabled: boolean,
): boolean {
  return !(is_shared && credentials_mode === "credentials_sharing" && areFieldsDisabled);
}
