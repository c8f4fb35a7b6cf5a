import type { CredentialsMode } from "./credentials-mode.ts";
import { Identity } from "./identity.ts";

/** A user who may not edit a vault may still set their own credentials, unless the record shares its credentials. */
export function isIdentityEditable(
  { is_shared, credentials_mode }: { is_shared: boolean; credentials_mode: CredentialsMode | null },
  areFieldsDisabled: boolean,
): boolean {
  return !(is_shared && credentials_mode === "credentials_sharing" && areFieldsDisabled);
}

/** A copy of a record's own credentials for a form to change, or empty ones where it has none. */
export const toEditableIdentity = ({ current }: { current: Identity | null }): Identity =>
  new Identity(current ?? { is_visible: false });
