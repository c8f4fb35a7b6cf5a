import type { CredentialsMode } from "#shared/records/credentials-mode.ts";
import type { HardwareKey } from "#shared/records/hardware-key.ts";
import type { Identity } from "#shared/records/identity.ts";
import { isSKKey } from "#shared/records/key-types.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";

const keyKinds = ["key", "certificate", "fido"] as const;
export type KeyKind = (typeof keyKinds)[number];
export type CredentialKind = "username" | "password" | "keyloom" | KeyKind;
export type AnyKey = SshKey | HardwareKey;

export const mapCredentialOptionName: Record<CredentialKind, string> = {
  username: "Username",
  password: "Password",
  key: "Key",
  certificate: "Certificate",
  fido: "FIDO2",
  keyloom: "Keyloom",
};

/** The names in usage events. */
export const mapCredentialOptionToCredentialsValueType: Record<CredentialKind, string> = {
  ...mapCredentialOptionName,
  key: "SSH Key",
  certificate: "SSH Certificate",
};

/** Which fields of a form are open, whether or not they hold a value. */
export interface CredentialsState {
  hasUsername: boolean;
  hasPassword: boolean;
  hasKeyloomMode: boolean;
  key?: KeyKind;
}

type Credentials = Pick<Identity, "username" | "password" | "keyloom_mode" | "hardware_key" | "ssh_key">;
type Mode = CredentialsMode | null | undefined;

export const keyOf = ({ hardware_key, ssh_key }: Credentials): AnyKey | null => hardware_key ?? ssh_key;

export const keyFromIdentity = ({ hardware_key, ssh_key }: Credentials): KeyKind | undefined =>
  hardware_key ? "key" : ssh_key?.keyVariant;

/** The fields of an identity that holds this key and no other. */
export const keyFields = (key: AnyKey | null) => ({
  ssh_key: key?.entityName === "sshKey" ? key : null,
  hardware_key: key?.entityName === "hardwareKey" ? key : null,
});

export const credentialsFromIdentity = (identity: Credentials): CredentialsState => ({
  hasUsername: Boolean(identity.username),
  hasPassword: Boolean(identity.password),
  hasKeyloomMode: Boolean(identity.keyloom_mode),
  key: keyFromIdentity(identity),
});

/** A security key belongs to one person, so a team cannot share it. */
const isKeyOptionDisabled = (kind: KeyKind | undefined, mode: Mode): boolean =>
  kind === "fido" && mode === "credentials_sharing";

export const getKeyType = ({ key }: CredentialsState, mode: Mode): KeyKind | undefined =>
  isKeyOptionDisabled(key, mode) ? undefined : key;

/** The keys that a key field of this kind offers. */
export function getKeysOfKind(kind: KeyKind, sshKeys: SshKey[], hardwareKeys: HardwareKey[]): AnyKey[] {
  if (kind === "certificate") return sshKeys.filter((key) => key.keyVariant === "certificate");
  if (kind === "fido") return sshKeys.filter((key) => isSKKey(key.private_key));
  return [...hardwareKeys, ...sshKeys.filter((key) => !isSKKey(key.private_key))];
}

interface OfferFacts {
  isKeyloomAllowed: boolean;
  selectedCredentials: CredentialsState;
  credentialsMode: Mode;
  existingIdentityHasAttachedKey: boolean;
}

/** The kinds that the add button offers. A username or password field is shown exactly when it is not offered. */
export function buildCredentialsSuggestions(facts: OfferFacts): CredentialKind[] {
  const { selectedCredentials: open, credentialsMode: mode } = facts;
  const kinds: CredentialKind[] = [];
  if (facts.isKeyloomAllowed && !open.hasKeyloomMode && mode !== "credentials_sharing") kinds.push("keyloom");
  if (open.hasKeyloomMode && !open.hasUsername) kinds.push("username");
  if (!open.hasPassword && (open.hasKeyloomMode || facts.existingIdentityHasAttachedKey))
    kinds.push("password");
  if (open.hasKeyloomMode) return kinds;
  return [...kinds, ...keyKinds.filter((kind) => kind !== open.key && !isKeyOptionDisabled(kind, mode))];
}
