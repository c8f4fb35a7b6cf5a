import type { CommandRequest, GeneratedCommand } from "../cloud/shell-assist.ts";
import type { Failure } from "../failure.ts";
import type { ImportCounts } from "../import/import-counts.ts";
import type { RawEntities } from "../import/raw-entities.ts";
import type { KnownHostsEntry } from "../known-hosts-file.ts";
import type { GroupFields } from "../records/group.ts";
import type { HardwareKeyFields } from "../records/hardware-key.ts";
import type { HistoryFields } from "../records/history.ts";
import type { HistoryCommandFields } from "../records/history-command.ts";
import type { HostFields } from "../records/host.ts";
import type { HostLatestActivityFields } from "../records/host-latest-activity.ts";
import type { IdentityFields } from "../records/identity.ts";
import type { KeygenOptions } from "../records/key-types.ts";
import type { KnownHostFields } from "../records/known-host.ts";
import type { PortForwardingRuleFields } from "../records/port-forwarding-rule.ts";
import type { SnippetFields } from "../records/snippet.ts";
import type { SnippetsPackageFields } from "../records/snippets-package.ts";
import type { SshKeyFields } from "../records/ssh-key.ts";
import type { VaultConfig } from "../records/vault.ts";
import type { WorkspaceTemplateFields } from "../workspaces/workspace-template.ts";
import { createAction } from "./create-action.ts";
import { createRequest } from "./create-request.ts";

// Most of these requests change stored records, and return the stored record.

// Snippets
export const setSnippet = createRequest<SnippetFields, SnippetFields>("SET_SNIPPET");
export const deleteSnippets = createRequest<SnippetFields[]>("DELETE_SNIPPETS");
export const duplicateSnippets = createRequest<SnippetFields[]>("DUPLICATE_SNIPPETS");
/** With `cancelable`, the user can undo it before it is done. */
export const moveSnippetToSnippetsPackage = createRequest<{
  snippetsPackage: SnippetsPackageFields;
  snippets: SnippetFields[];
  cancelable?: boolean;
}>("MOVE_SNIPPET_TO_SNIPPETS_PACKAGE");
export const setSnippetsPackage = createRequest<SnippetsPackageFields, SnippetsPackageFields>(
  "SET_SNIPPETS_PACKAGE",
);
export const deleteSnippetsPackages = createRequest<SnippetsPackageFields[]>("DELETE_SNIPPETS_PACKAGES");
export const generateScript = createRequest<CommandRequest, GeneratedCommand>("GENERATE_SCRIPT");
export const setCommandExecuted = createRequest<{ id: number }>("SET_COMMAND_EXECUTED");

// Keychain
export const setHardwareKeys = createRequest<HardwareKeyFields[], HardwareKeyFields[]>("SET_HARDWARE_KEYS");
export const generateSepKey = createRequest<{ label: string }, HardwareKeyFields>("GENERATE_SEP_KEY");
export const cleanupSepKeys = createAction("CLEANUP_SEP_KEYS");
export const setSshKey = createRequest<
  { entity: SshKeyFields; context?: { wizardID?: string; keySource?: string; connectionID?: string } },
  SshKeyFields
>("SET_SSHKEY");
export const generateKey = createRequest<
  { keygenOptions: KeygenOptions; entity: SshKeyFields },
  SshKeyFields
>("GENERATE_KEY");
export const deleteSshKeysAndIdentities = createRequest<{
  sshKeys: SshKeyFields[];
  identities: IdentityFields[];
  hardwareKeys: HardwareKeyFields[];
}>("DELETE_SSHKEYS_AND_IDENTITIES");
export const setIdentity = createRequest<IdentityFields, IdentityFields>("SET_IDENTITY");
/** A host or group by its id, which an unsaved one lacks. */
export interface LinkedEntityReference {
  entityName: "host" | "group";
  local_id: number | null;
}
/** `path` names the settings of each host or group that get the identity. */
export const linkIdentity = createRequest<
  {
    data: {
      identity: IdentityFields;
      entities: { entity: LinkedEntityReference; path?: "ssh" | "telnet" }[];
    };
    identityPathName: "ssh" | "telnet";
  },
  IdentityFields
>("LINK_IDENTITY");
export const unlinkIdentity = createRequest<
  { entity: LinkedEntityReference; identity: IdentityFields },
  IdentityFields
>("UNLINK_IDENTITY");

// Port forwarding
export const savePortForwardingRule = createRequest<PortForwardingRuleFields, PortForwardingRuleFields>(
  "SAVE_PORT_FORWARDING_RULE",
);
export const savePortForwardingRuleInteraction = createRequest<{ localId: number; date: Date }>(
  "SAVE_PORT_FORWARDING_RULE_INTERACTION",
);
export const deletePortForwardingRules = createRequest<PortForwardingRuleFields[]>(
  "DELETE_PORT_FORWARDING_RULES",
);
export const duplicatePortForwardingRules = createRequest<PortForwardingRuleFields[]>(
  "DUPLICATE_PORT_FORWARDING_RULES",
);

// Hosts and groups
export const deleteHostsAndGroups = createRequest<{ hosts: HostFields[]; groups: GroupFields[] }>(
  "DELETE_HOSTS_AND_GROUPS",
);
export const saveGroup = createRequest<GroupFields, GroupFields>("SAVE_GROUP");
export const saveHostWithGroup = createRequest<{ host: HostFields }, HostFields>("SAVE_HOST_WITH_GROUP");
export const saveHost = createRequest<{ host: HostFields }, HostFields>("SAVE_HOST");
export const duplicateHosts = createRequest<HostFields[]>("DUPLICATE_HOSTS");
export const saveHostOS = createAction<{ host: HostFields; os: string; terminalId: string }>("SAVE_HOST_OS");
export const moveHostsAndGroupsToGroup = createRequest<{
  hosts: HostFields[];
  groups: GroupFields[];
  targetGroup: GroupFields | null;
  cancelable?: boolean;
}>("MOVE_HOSTS_AND_GROUPS_TO_GROUP");
export const saveHostLatestActivity =
  createRequest<Partial<HostLatestActivityFields>>("SAVE_HOST_LATEST_ACTIVITY");
export const saveTag = createRequest<{ previousValue: string; newValue: string }>("SAVE_TAG");
export const deleteTag = createRequest<string>("DELETE_TAG");

// Known hosts
export const replaceKnownHost = createAction<KnownHostFields>("REPLACE_KNOWN_HOST");
export const addKnownHost = createAction<KnownHostFields>("ADD_KNOWN_HOST");
/** Stores a file's entries in the personal vault, all or none; gives how many were not there yet. */
export const importKnownHosts = createRequest<KnownHostsEntry[], number>("IMPORT_KNOWN_HOSTS");
/** Only stored known hosts: each has a numeric local id. */
export const deleteKnownHosts =
  createAction<(KnownHostFields & { local_id: number })[]>("DELETE_KNOWN_HOSTS");

// Workspaces
/** With `tabId`, the template was made from the workspace that this tab shows. */
export const saveWorkspaceTemplate = createRequest<
  { workspaceTemplate: WorkspaceTemplateFields; tabId?: string },
  WorkspaceTemplateFields
>("SAVE_WORKSPACE_TEMPLATE");
/** Takes the template's local id. */
export const deleteWorkspaceTemplate = createRequest<number>("DELETE_WORKSPACE_TEMPLATE");

// History and session logs
export const updateHistoryEntities = createRequest<"all" | "changes">("UPDATE_HISTORY_ENTITIES");
export const pushHistory = createRequest<HistoryFields, number>("PUSH_HISTORY");
export const deactivateHistory = createRequest<{ localIds: number[]; prepareLog: boolean }>(
  "DEACTIVATE_HISTORY",
);
/** The payload is the id of a window that closes. */
export const deactivateHistoryByWindowId = createAction<number>("DEACTIVATE_HISTORY_BY_WINDOW_ID");
export const startSessionLogWriting = createRequest<number[]>("START_SESSION_LOG_WRITING");
export const prepareSessionLogsUpload = createRequest<number[]>("PREPARE_SESSION_LOGS_UPLOAD");
export const saveHistoryCommands = createRequest<HistoryCommandFields[]>("SAVE_HISTORY_COMMANDS");
export const deleteHistoryCommands = createRequest<void>("DELETE_HISTORY_COMMANDS");
export const deleteSessionLogsByVault = createRequest<{ vaultId: number | null; statuses?: string[] }>(
  "DELETE_SESSION_LOGS_BY_VAULT",
);

// All kinds
export interface ImportRequest {
  wizardID: string;
  entities: RawEntities;
  group: GroupFields | null;
  targetState: VaultConfig;
}
/** An import that has broken off keeps what it had `saved` until then. After a logout, that is unknown. */
export interface ImportFailure extends Failure {
  saved?: ImportCounts;
}
export const importEntities = createRequest<ImportRequest, ImportCounts>("IMPORT_ENTITIES");
/** Names the removed records by their local paths, such as "host/12". */
export const entitiesRemoved = createAction<{ entitiesLocalPath: string[] }>("ENTITIES_REMOVED");
