import { createAction } from "../actions/create-action.ts";
import type { GroupFields } from "../records/group.ts";
import type { HardwareKeyFields } from "../records/hardware-key.ts";
import type { HistoryFields } from "../records/history.ts";
import type { HistoryCommandFields } from "../records/history-command.ts";
import type { HostFields } from "../records/host.ts";
import type { HostLatestActivityFields } from "../records/host-latest-activity.ts";
import type { IdentityFields } from "../records/identity.ts";
import type { KnownHostFields } from "../records/known-host.ts";
import type { LegacyHostChainFields } from "../records/legacy-host-chain.ts";
import type { MultiKeyFields } from "../records/multi-key.ts";
import type { PortForwardingRuleFields } from "../records/port-forwarding-rule.ts";
import type { ProxyFields } from "../records/proxy.ts";
import type { SnippetFields } from "../records/snippet.ts";
import type { SnippetsPackageFields } from "../records/snippets-package.ts";
import type { SshCertificateFields } from "../records/ssh-certificate.ts";
import type { SshConfigFields } from "../records/ssh-config.ts";
import type { SshKeyFields } from "../records/ssh-key.ts";
import type { TelnetConfigFields } from "../records/telnet-config.ts";
import type { RootState } from "./root-reducer.ts";

/** What the background process has read from its databases, decrypted, as plain records. */
export interface EntitiesState {
  groups: GroupFields[];
  hardwareKeys: HardwareKeyFields[];
  hostChains: LegacyHostChainFields[];
  hostLatestActivities: HostLatestActivityFields[];
  hosts: HostFields[];
  identities: IdentityFields[];
  knownHosts: KnownHostFields[];
  multikeys: MultiKeyFields[];
  portForwardingRules: PortForwardingRuleFields[];
  proxies: ProxyFields[];
  snippets: SnippetFields[];
  snippetsPackages: SnippetsPackageFields[];
  sshCertificates: SshCertificateFields[];
  sshConfigs: SshConfigFields[];
  sshKeys: SshKeyFields[];
  telnetConfigs: TelnetConfigFields[];
  workspaceTemplates: unknown[];
  historyCommands: HistoryCommandFields[];
  histories: HistoryFields[];
  /** The account's devices and session logs, as the cloud service describes them. */
  deviceSet: Record<string, unknown>[];
  logSet: Record<string, unknown>[];
}

/** Carries only the lists that changed; each replaces the previous one. */
export const updateEntities = createAction<Partial<EntitiesState>>("UPDATE_ENTITIES");
/** History entries that are new or changed. */
export const upsertHistoryEntities = createAction<HistoryFields[]>("UPSERT_HISTORY_ENTITIES");

const initialState: EntitiesState = {
  groups: [],
  hardwareKeys: [],
  hostChains: [],
  hostLatestActivities: [],
  hosts: [],
  identities: [],
  knownHosts: [],
  multikeys: [],
  portForwardingRules: [],
  proxies: [],
  snippets: [],
  snippetsPackages: [],
  sshCertificates: [],
  sshConfigs: [],
  sshKeys: [],
  telnetConfigs: [],
  workspaceTemplates: [],
  historyCommands: [],
  histories: [],
  deviceSet: [],
  logSet: [],
};

function upsert(histories: HistoryFields[], changed: HistoryFields[]): HistoryFields[] {
  const byId = new Map(histories.map((history) => [history.local_id, history]));
  for (const history of changed) byId.set(history.local_id, history);
  return [...byId.values()];
}

/** A plain reducer, because `createReducer` would traverse and freeze every record of a long list. */
export function entities(state = initialState, action: { type: string }): EntitiesState {
  if (updateEntities.match(action)) return { ...state, ...action.payload };
  if (upsertHistoryEntities.match(action)) {
    return { ...state, histories: upsert(state.histories, action.payload) };
  }
  return state;
}

export const entitiesSelector = (state: RootState) => state.entities;
