import { Connection, type ConnectionProtocol } from "#shared/connecting/connection.ts";
import { getHostDefaultConnectAction } from "#shared/connecting/quick-connect.ts";
import type { Host } from "#shared/records/host.ts";
import { WorkspaceTemplate } from "#shared/workspaces/workspace-template.ts";
import { type EnterHostsOptions, enterHosts } from "../sessions/connection-actions.ts";
import { openWorkspaceTemplate } from "../workspaces/workspace-actions.ts";

export interface ConnectOptions extends EnterHostsOptions {
  connectionOrigin: string;
  /** Without it, each host connects in its own default way. */
  protocol?: ConnectionProtocol;
  /** The host is not stored. */
  quick?: boolean;
}

/** The action that opens a connection to each host, in the given order. */
export function connectToHosts(
  hosts: readonly Host[],
  { connectionOrigin, protocol, quick = false, ...place }: ConnectOptions,
) {
  const entries = hosts.map((host) => ({
    connection: new Connection({ host, quick, protocol: protocol ?? getHostDefaultConnectAction(host) }),
    connectionOrigin,
  }));
  return enterHosts(entries, place);
}

/** The action that opens the hosts as the panes of a workspace that is not saved yet. */
export function connectInNewWorkspace(hosts: readonly Host[], connectionOrigin: string) {
  const workspaceTerminals = hosts.map((host) => ({ host, protocol: getHostDefaultConnectAction(host) }));
  return openWorkspaceTemplate({
    template: new WorkspaceTemplate({ label: "", viewMode: "splitView", workspaceTerminals }),
    connectionOrigin,
    workspaceOrigin: "Hosts Context Menu",
  });
}
