/*
 * Completes a copy of a connection with the jump hosts, known host keys, keepalive interval and OS
 * detection that this window's state and local storage hold. The session log is then set up on the
 * copy, and an analytics helper is attached to it. Callers must go on with the returned
 * connection, which is the one that carries all this.
 */
import type { Action } from "#shared/actions/create-action.ts";
import { AnalyticsConnectionHelper } from "#shared/connecting/analytics-connection-helper.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { getConnectionAnalyticsValues } from "#shared/connecting/connection-analytics.ts";
import { setupSessionLog } from "#shared/connecting/session-log-data.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { withConnectionPath } from "#shared/records/connection-path.ts";
import { PERSONAL_VAULT } from "#shared/records/vault.ts";
import { sshKnownHostsSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { detectOSSelector } from "#shared/state/terminal-settings.ts";
import { sessionLogRulesSelector } from "#shared/state/vaults.ts";

/** Completes a connection with this window's records and settings. */
export function setUpConnection(
  connection: Connection,
  state: RootState,
  dispatch: (action: Action) => unknown,
  /** The connection's purpose, for analytics events; by default its protocol. */
  type?: string,
): Connection {
  // A setting of 0, an empty one or text that is no number all become null here.
  const keepaliveInterval = Number(LocalStorage.getKeepAliveInterval()) || null;
  // The connection's own interval goes before the setting, and because of ?? even its own 0 is
  // kept.
  const complete = connection.clone({
    host: withConnectionPath(connection.host, state.entities.hosts),
    sshKnownHosts: sshKnownHostsSelector(state),
    keepaliveInterval: connection.keepaliveInterval ?? keepaliveInterval,
    isDetectOSEnabled: detectOSSelector(state),
  });
  setupSessionLog(complete, sessionLogRulesSelector(state));
  const { team } = state.user;
  // The helper takes the completed connection itself, so it can only be attached after the clone.
  // A local session reports no host.
  complete.analyticsHelper = new AnalyticsConnectionHelper(
    {
      dispatch,
      host: complete.protocol === "local" ? null : complete.host,
      teamStatus: { isTeam: Boolean(team), isOwner: Boolean(team?.is_owner) },
      ...getConnectionAnalyticsValues(complete, { vaults: [PERSONAL_VAULT], type }),
    },
    complete,
  );
  return complete;
}
