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

/** The lists that mirror one collection of the record store each. */
export type RecordListName = Exclude<
  keyof EntitiesState,
  "workspaceTemplates" | "histories" | "historyCommands" | "deviceSet" | "logSet"
>;

export interface ListPatch<Kind> {
  changed: Kind[];
  /** Local ids, or server ids for a kind that has none. */
  removed: number[];
}

export type EntitiesPatch = {
  [Name in RecordListName | "historyCommands"]?: ListPatch<EntitiesState[Name][number]>;
} & Partial<Pick<EntitiesState, "workspaceTemplates">>;

/** Carries only the records that are new, changed or removed. All others keep their objects. */
export const patchEntities = createAction<EntitiesPatch>("PATCH_ENTITIES");
/** History entries that are new or changed. */
export const upsertHistoryEntities = createAction<HistoryFields[]>("UPSERT_HISTORY_ENTITIES");

export interface HistoryPatch extends Pick<EntitiesState, "deviceSet"> {
  histories: ListPatch<HistoryFields>;
  logSet: ListPatch<EntitiesState["logSet"][number]>;
}

/** What a sync or an upload has changed in the history. */
export const patchHistory = createAction<HistoryPatch>("PATCH_HISTORY");

export const noEntities: EntitiesState = {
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

type Stored = { local_id: number | null };

/** A changed record keeps its place, and a new one comes last. */
function applyPatch<Kind>(records: Kind[], { changed, removed }: ListPatch<Kind>, key: keyof Kind): Kind[] {
  const unplaced = new Map(changed.map((record) => [record[key], record]));
  const gone = new Set<unknown>(removed);
  const kept = (gone.size > 0 ? records.filter((record) => !gone.has(record[key])) : records).map(
    (record) => {
      const next = unplaced.get(record[key]);
      if (next) unplaced.delete(record[key]);
      return next ?? record;
    },
  );
  return kept.concat([...unplaced.values()]);
}

const isEmpty = ({ changed, removed }: ListPatch<unknown>) => changed.length + removed.length === 0;

/** A plain reducer, because `createReducer` would traverse and freeze every record of a long list. */
export function entities(state = noEntities, action: { type: string }): EntitiesState {
  if (updateEntities.match(action)) return { ...state, ...action.payload };
  if (patchEntities.match(action)) {
    const lists = Object.entries(action.payload).map(([name, patch]) => [
      name,
      Array.isArray(patch) ? patch : applyPatch<Stored>(state[name as RecordListName], patch, "local_id"),
    ]);
    return { ...state, ...Object.fromEntries(lists) };
  }
  if (upsertHistoryEntities.match(action)) {
    return {
      ...state,
      histories: applyPatch(state.histories, { changed: action.payload, removed: [] }, "local_id"),
    };
  }
  if (patchHistory.match(action)) {
    const { histories, logSet, deviceSet } = action.payload;
    return {
      ...state,
      histories: isEmpty(histories) ? state.histories : applyPatch(state.histories, histories, "local_id"),
      logSet: isEmpty(logSet) ? state.logSet : applyPatch(state.logSet, logSet, "id"),
      deviceSet,
    };
  }
  return state;
}
