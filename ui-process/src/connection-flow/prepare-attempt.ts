import type { Connection } from "#shared/connecting/connection.ts";
import { getFeatureSet } from "#shared/connecting/feature-set.ts";
import {
  buildPerHostKeyloomContexts,
  preservePerHostKeyloomContexts,
} from "#shared/connecting/keyloom-contexts.ts";
import { sshKnownHostsSelector } from "#shared/state/entity-selectors.ts";
import { keyloomConnectionDataSelector } from "#shared/state/keyloom.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { pqcKexEnabledSelector } from "#shared/state/terminal-settings.ts";

interface PrepareOptions {
  /** Keeps the passkeys that the user has already chosen or tried. */
  shouldPreserveKeyloomContext?: boolean;
  enableShellIntegration?: boolean;
}

/**
 * Copies the current settings, known hosts and passkeys into a connection. It runs before every attempt, so that a
 * host key that was accepted a moment ago is not asked for again.
 */
export function prepareAttempt(
  state: RootState,
  connection: Connection,
  { shouldPreserveKeyloomContext = false, enableShellIntegration = false }: PrepareOptions = {},
): Connection {
  const { host, perHostKeyloomContexts: former } = connection;
  const fresh = buildPerHostKeyloomContexts(host.connectionPath, keyloomConnectionDataSelector(state), host);
  return connection.clone({
    featureSet: getFeatureSet({ enableShellIntegration, pqcKexEnabled: pqcKexEnabledSelector(state) }),
    sshKnownHosts: sshKnownHostsSelector(state),
    perHostKeyloomContexts: shouldPreserveKeyloomContext
      ? preservePerHostKeyloomContexts(fresh, former)
      : fresh,
  });
}
