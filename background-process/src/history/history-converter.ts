import { parseEnvVariables, stringifyEnvVariables } from "#shared/records/env-variables.ts";
import { History } from "#shared/records/history.ts";
import { Host } from "#shared/records/host.ts";
import { parseBackendTimeFormat, toBackendTimeFormat } from "#shared/records/server-time.ts";
import type { Reference, StoredReference } from "../storage/relations/reference.ts";
import { type HistoryCommandDetails, type HistoryRow, sessionLogOf } from "./history-row.ts";

const VERSION_CODE = 1;

interface ReferenceFinder {
  getAsRepositoryID(reference: Reference | null | undefined): StoredReference | null;
}

/** Looks up stored records, so that a history row can refer to them. */
export interface HistoryRecords {
  sshKey: ReferenceFinder;
  identity: ReferenceFinder;
  host: ReferenceFinder;
}

export function entityToDB(history: History, records: HistoryRecords): HistoryRow {
  const { session_log_data, connected_at } = history;
  const settings = settingsOf(history);
  const host = records.host.getAsRepositoryID(history.host);
  const ssh_key = records.sshKey.getAsRepositoryID(settings.identity.ssh_key);
  const identity = records.identity.getAsRepositoryID(settings.identity);
  const { ssh_config, os_name = "", tags = [] } = history.host ?? {};
  const useMosh = Boolean(ssh_config?.use_mosh);
  return {
    ...(history.id && { id: history.id }),
    ...(history.local_id && { local_id: history.local_id }),
    connected_at,
    timestamp: toBackendTimeFormat(new Date(connected_at ?? 0)),
    updated_at: history.updated_at,
    created_at: history.created_at,
    encrypted_with: history.encrypted_with,
    active: history.active,
    actor_id: history.actorId,
    log_status: history.log_status,
    host,
    ssh_key,
    identity,
    ...(session_log_data && { session_log_data }),
    command: {
      connection_type: history.protocol,
      charset: settings.charset,
      error_message: history.errorMsg,
      host: history.address,
      port: history.port,
      ...(settings.startup_snippet && { startup_command: settings.startup_snippet.script }),
      title: history.label,
      use_mosh: useMosh,
      user_name: history.username,
      color_scheme: settings.color_scheme ?? "",
      env_variables: stringifyEnvVariables(ssh_config?.env_variables),
      ...(useMosh &&
        ssh_config?.mosh_server_command && { mosh_server_command: ssh_config.mosh_server_command }),
      version_code: VERSION_CODE,
      host_os_name: os_name,
      tags,
      ...(host?.id && { host_id: host.id }),
      ...(ssh_key?.id && { key_id: ssh_key.id }),
      ...(identity?.id && { visible_identity_id: identity.id }),
      ...(session_log_data && { session_log_data }),
    },
  };
}

/** Builds the host from the row's own data, because the stored host may have changed since. */
export function dbToEntity(row: HistoryRow, { host }: Pick<HistoryRecords, "host">): History {
  const { command } = row;
  return new History({
    local_id: row.local_id,
    id: row.id,
    encrypted_with: row.encrypted_with,
    active: row.active,
    updated_at: row.updated_at,
    created_at: row.created_at,
    device: row.device as object,
    port: command.port,
    address: command.host,
    username: command.user_name,
    protocol: command.connection_type,
    errorMsg: command.error_message,
    label: labelOf(command),
    log_status: row.log_status,
    connected_at: parseBackendTimeFormat(row.timestamp).getTime(),
    session_log_data: sessionLogOf(row),
    disconnectedAt: row.disconnected_at,
    actorId: row.actor_id,
    host: mergeHistoryHost(row, host),
  });
}

function settingsOf({ host, protocol }: History) {
  const owner = host ?? new Host();
  return protocol === "telnet" ? owner.getMergedTelnetConfig() : owner.getMergedSshConfig();
}

function labelOf({ connection_type, title, host }: HistoryCommandDetails): string {
  if (connection_type === "local") return "Local Terminal";
  if (connection_type === "serial") return "Serial";
  return title || host || "Unknown";
}

function mergeHistoryHost(row: HistoryRow, hosts: ReferenceFinder): Host {
  const { command } = row;
  const settings = {
    identity: { is_visible: false, username: command.user_name },
    port: command.port,
    charset: command.charset || null,
    color_scheme: command.color_scheme,
  };
  const isTelnet = command.connection_type === "telnet";
  return new Host({
    ...row.host,
    address: command.host,
    label: command.title,
    os_name: command.host_os_name,
    tags: command.tags,
    local_id: hosts.getAsRepositoryID(row.host)?.local_id,
    telnet_config: isTelnet ? settings : null,
    ssh_config: isTelnet
      ? null
      : {
          ...settings,
          use_mosh: command.use_mosh,
          env_variables: parseEnvVariables(command.env_variables),
          startup_snippet: command.startup_command ? { script: command.startup_command } : null,
          mosh_server_command: command.mosh_server_command,
        },
  });
}
