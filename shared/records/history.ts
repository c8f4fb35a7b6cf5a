/*
 * Turns a connection that is being started, or fields from elsewhere, into one record.
 * `createFromConnection` merges the host's settings with those of its groups, then passes the
 * results to the constructor, which supplies the defaults and builds new `Host`, `SshKey` and
 * `Snippet` objects. The address, port and username are therefore kept as they were at the start,
 * even if the host or a group changes later.
 */
import type { SessionLogData } from "../connecting/session-log-data.ts";
import type { Init } from "./base-entity.ts";
import { Host, type HostFields } from "./host.ts";
import { Snippet, type SnippetFields } from "./snippet.ts";
import { SshKey, type SshKeyFields } from "./ssh-key.ts";
import type { SessionLogStatus } from "./statuses.ts";

export interface HistoryFields {
  local_id: number | null;
  id: number | null;
  updated_at: string | null;
  created_at: string | null;
  /** The device that the connection was made from, as the server gives it. */
  device: unknown;
  address: string;
  /** Milliseconds, to the whole second. */
  connected_at: number | null;
  errorMsg: string;
  encrypted_with: number | null;
  host: HostFields | null;
  label: string;
  log_status: SessionLogStatus;
  /** Never stored. */
  password: string;
  port: number;
  ssh_key: SshKeyFields | null;
  startup_snippet: SnippetFields | null;
  username: string;
  active: boolean | null;
  protocol: string | null;
  session_log_data: SessionLogData | null;
  /** Milliseconds. */
  disconnectedAt: number | null;
  /** The member of the team who made the connection. */
  actorId: number | null;
}

/**
 * `host` must be a built `Host`, not plain fields, because its merge methods are called.
 */
interface StartingConnection {
  host: Host;
  protocol?: string | null;
  errorMsg?: string | null;
  sessionLogData?: SessionLogData | null;
}

/** One connection: where to, as whom, when, and how it ended. */
export class History implements HistoryFields {
  local_id: number | null;
  id: number | null;
  updated_at: string | null;
  created_at: string | null;
  device: unknown;
  address: string;
  connected_at: number | null;
  errorMsg: string;
  encrypted_with: number | null;
  host: Host | null;
  label: string;
  log_status: SessionLogStatus;
  password: string;
  port: number;
  ssh_key: SshKey | null;
  startup_snippet: Snippet | null;
  username: string;
  active: boolean | null;
  protocol: string | null;
  session_log_data: SessionLogData | null;
  disconnectedAt: number | null;
  actorId: number | null;

  /**
   * Accepts plain fields as well as another `History`. With `??` only null and undefined take the
   * default, so an `active` of false stays false and is not confused with null, which means not
   * given.
   */
  constructor(fields: Init<HistoryFields> = {}) {
    this.local_id = fields.local_id ?? null;
    this.id = fields.id ?? null;
    this.updated_at = fields.updated_at ?? null;
    this.created_at = fields.created_at ?? null;
    this.device = fields.device ?? null;
    this.address = fields.address ?? "";
    this.connected_at = fields.connected_at ?? null;
    this.errorMsg = fields.errorMsg ?? "";
    this.encrypted_with = fields.encrypted_with ?? null;
    this.host = fields.host ? new Host(fields.host) : null;
    this.label = fields.label ?? "";
    this.log_status = fields.log_status ?? "UNKNOWN";
    this.password = fields.password ?? "";
    this.port = fields.port || 0;
    this.ssh_key = fields.ssh_key ? new SshKey(fields.ssh_key) : null;
    this.startup_snippet = fields.startup_snippet ? new Snippet(fields.startup_snippet) : null;
    this.username = fields.username ?? "";
    this.active = fields.active ?? null;
    this.protocol = fields.protocol ?? null;
    // Kept as the same object, unlike the nested records above, so the record and its caller share
    // it.
    this.session_log_data = (fields.session_log_data as SessionLogData | undefined) ?? null;
    this.disconnectedAt = fields.disconnectedAt ?? null;
    this.actorId = fields.actorId ?? null;
  }

  /** The record of a connection that starts now, with the settings that are in effect. */
  static createFromConnection(connection: StartingConnection, now: Date): History {
    const { host, errorMsg, protocol, sessionLogData } = connection;
    // Only "telnet" selects the Telnet settings; "mosh", null and a missing protocol all use the
    // SSH ones.
    const settings = protocol === "telnet" ? host.getMergedTelnetConfig() : host.getMergedSshConfig();
    const { identity, port, startup_snippet } = settings;
    // `setMilliseconds` changes its date and returns a number, hence the copy of `now`:
    // 1700000005678 is stored as 1700000005000 and the caller's date stays intact. A missing or
    // empty `errorMsg` makes the record active. The ids, `created_at`, `device`, `disconnectedAt`
    // and `actorId` are not set here and start as null.
    return new History({
      address: host.address,
      connected_at: new Date(now).setMilliseconds(0),
      errorMsg,
      encrypted_with: host.encrypted_with,
      host,
      label: host.label,
      log_status: initialLogStatus(connection),
      password: identity.password,
      port,
      ssh_key: identity.ssh_key,
      startup_snippet,
      username: identity.username,
      active: !errorMsg,
      protocol,
      session_log_data: sessionLogData,
    });
  }
}

/**
 * Log data takes precedence: with both log data and an error the status is "WRITING".
 */
function initialLogStatus({ sessionLogData, errorMsg }: StartingConnection): SessionLogStatus {
  if (sessionLogData) return "WRITING";
  return errorMsg ? "LOG_CREATE_FAILED" : "UNKNOWN";
}
