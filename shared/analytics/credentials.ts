/*
 * Names the credentials and sharing modes of hosts, groups and identities for analytics. The
 * `convertTo…` functions take an entity with its credentials mode and build the properties of one
 * event. The option event extends the button event and adds the credentials that the entity
 * already has. `getCredentials` works on merged settings and marks inherited kinds, whereas
 * `getIdentityCredentialKinds` looks at a single identity and uses other labels.
 */
import type { CredentialsMode } from "../records/credentials-mode.ts";
import { Group } from "../records/group.ts";
import { Host } from "../records/host.ts";
import type { Identity } from "../records/identity.ts";
import type { MergedSshConfig } from "../records/merged-ssh-config.ts";
import { toYesOrNo } from "./flags.ts";

/**
 * `satisfies` makes the compiler demand a label for each mode, while `as const` keeps the exact
 * texts as types.
 */
export const credentialsModeToAnalyticsMap = {
  no_credentials_sharing: "No credentials",
  credentials_sharing: "Credentials",
  multikey: "MultiKey",
} as const satisfies Record<CredentialsMode, string>;

const mapEntityNameToCredentialFormLocationValueType = {
  host: "Host",
  group: "Group",
  identity: "Identity",
} as const;

interface SharedCredentials<Entity> {
  credentialsMode: CredentialsMode | null | undefined;
  entity: Entity;
}

function convertToCredentialsSharingModeValueType(mode: CredentialsMode | null | undefined) {
  // The first fallback handles a missing mode, the second a mode that the map does not know at run
  // time.
  return credentialsModeToAnalyticsMap[mode ?? "no_credentials_sharing"] ?? "No credentials";
}

export function getSharingModeEntityValueType(entity: Host | Group) {
  const isNested = entity.parentGroups.length > 0;
  if (entity instanceof Group) return isNested ? "Child Group" : "Root Group";
  return isNested ? "Host inside Group" : "Host without Group";
}

export function convertToAddCredentialsButtonPressedProperties({
  credentialsMode,
  entity,
}: SharedCredentials<Host | Group | Identity>) {
  return {
    credentialsSharingMode: convertToCredentialsSharingModeValueType(credentialsMode),
    isSharedEntity: toYesOrNo(entity.is_shared),
    credentialFormLocation: mapEntityNameToCredentialFormLocationValueType[entity.entityName],
  };
}

export function convertToAddCredentialsOptionSelectedProperties({
  credentials,
  ...shared
}: SharedCredentials<Host | Group | Identity> & { credentials: readonly string[] }) {
  const { entity } = shared;
  // An identity is neither a host nor a group, so nothing is added to its selection.
  const present =
    entity instanceof Host || entity instanceof Group ? getCredentials(entity.getMergedSshConfig()) : [];
  return {
    ...convertToAddCredentialsButtonPressedProperties(shared),
    credentials: [...credentials, ...present.filter((kind) => !credentials.includes(kind))],
  };
}

export function convertToCredentialsSharingOptionChangedProperties({
  credentialsMode,
  entity,
}: SharedCredentials<Host | Group>) {
  return {
    credentialsSharingMode: convertToCredentialsSharingModeValueType(credentialsMode),
    sharingModeEntity: getSharingModeEntityValueType(entity),
  };
}

/** The kinds of credentials that a connection uses, each marked when it comes from a group. */
export function getCredentials({ identity }: MergedSshConfig): string[] {
  const name = (kind: string, isInherited: boolean) => (isInherited ? `Inherited ${kind}` : kind);
  // A visible identity is reported as one unit, whatever it holds. Whether it is inherited is read
  // from the flag of its user name.
  if (identity.is_visible) return [name("Identity", identity.merged_username)];
  const kinds: string[] = [];
  if (identity.password) kinds.push(name("Password", identity.merged_password));
  if (identity.ssh_key) {
    // A key with at least one certificate is reported as a certificate and not also as a key.
    const kind = identity.ssh_key.certificates.length > 0 ? "SSH Certificate" : "SSH Key";
    kinds.push(name(kind, identity.merged_ssh_key));
  }
  if (identity.keyloom_mode) kinds.push(name("Keyloom", identity.merged_keyloom_mode));
  return kinds;
}

export function getIdentityCredentialKinds(
  identity: Pick<Identity, "ssh_key" | "hardware_key" | "password" | "username" | "is_visible">,
): string[] {
  const kinds: string[] = [];
  if (identity.ssh_key) kinds.push("SSH key");
  if (identity.hardware_key) kinds.push("Hardware key");
  if (identity.password) kinds.push("Password");
  // This must follow the checks above, since it relies on the list still being empty, and precede
  // the next one, whose "Identity" would otherwise hide a lone user name.
  if (kinds.length === 0 && identity.username) kinds.push("Username-only");
  if (identity.is_visible) kinds.push("Identity");
  return kinds;
}
