import { registerIpcError } from "../codec/errors.ts";
import type { CredentialsMode } from "../records/credentials-mode.ts";
import type { HostFields } from "../records/host.ts";
import type { IdentityFields } from "../records/identity.ts";
import type { PortForwardingRuleFields } from "../records/port-forwarding-rule.ts";
import { type RecordOf, recordFromPlain } from "../records/record-from-plain.ts";
import type { SnippetFields } from "../records/snippet.ts";
import type { SshKeyFields } from "../records/ssh-key.ts";
import {
  applyVaultConfig,
  UNKNOWN_DEFAULT_TEAM_VAULT_TARGET_STATE,
  type Vault,
  type VaultConfig,
} from "../records/vault.ts";

/** Where records go. The mode is for the hosts and groups that enter a team's vault from the personal one. */
export interface VaultTargetState extends VaultConfig {
  credentials_mode?: CredentialsMode | null;
}

export interface ConflictResolutions {
  /** For the records that the selection needs and that others use too. */
  resolution: "Move" | "Copy";
  /** For the rules whose host goes to another vault. */
  pfRuleResolution: "Move" | "Remove";
}

/** What a move would take along or away from records that stay behind. */
export interface BackReferences {
  snippet: SnippetFields[];
  sshKey: SshKeyFields[];
  identity: IdentityFields[];
  host: HostFields[];
  portForwarding: PortForwardingRuleFields[];
  /** The records that use what the user has chosen, and would be without it. */
  losers: Transferable<LoserKind>[];
}

export const NO_BACK_REFERENCES: BackReferences = {
  snippet: [],
  sshKey: [],
  identity: [],
  host: [],
  portForwarding: [],
  losers: [],
};

/** The user lacks the right for a move or copy. The message is for them, and can name a record. */
export class VaultRightsError extends Error {
  override name = "VaultRightsError";
  ignorable = true;
}
registerIpcError(VaultRightsError);

/** The kinds that can be moved or copied, each after all that it refers to. Settings go with their owner. */
export const transferKinds = [
  "snippetsPackage",
  "sshKey",
  "identity",
  "snippet",
  "group",
  "host",
  "portForwardingRule",
  "knownHost",
] as const;

/** The kinds that can lose what they use when it moves without them. */
export const loserKinds = ["host", "group", "identity", "snippet"] as const satisfies readonly TransferKind[];
export type LoserKind = (typeof loserKinds)[number];

export type TransferKind = (typeof transferKinds)[number];
export type Transferable<Kind extends TransferKind = TransferKind> = RecordOf<Kind>;

export function unmarshalEntity(plain: object): Transferable {
  const { entityName } = plain as { entityName: TransferKind };
  if (!transferKinds.includes(entityName)) throw new Error(`Cannot un-marshall ${entityName}`);
  return recordFromPlain(plain as { entityName: TransferKind });
}

/** For the screens that set up a team, whose default vault may not be known yet. They never choose MultiKey. */
export function applyTeamVaultTargetState(
  vault: Vault | null | undefined,
  mode: CredentialsMode | null | undefined,
): VaultTargetState {
  return {
    ...(vault ? applyVaultConfig(vault) : UNKNOWN_DEFAULT_TEAM_VAULT_TARGET_STATE),
    credentials_mode: mode === "credentials_sharing" ? mode : "no_credentials_sharing",
  };
}
