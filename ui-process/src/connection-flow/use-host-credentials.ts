import { useSelector } from "react-redux";
import { saveHost, setIdentity } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { logger } from "#shared/logger/logger.ts";
import type { Host } from "#shared/records/host.ts";
import { getAllowedConfigName } from "#shared/records/protocols.ts";
import { hostByIdSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { useWorkflows } from "../base/window/common-providers.tsx";
import type { FlowPageProps } from "./page-props.ts";
import { type Credentials, identityWith, ownIdentityOf, withCredentials } from "./with-credentials.ts";

/** Logs in with what the user enters, and saves it if they want to and are allowed to. */
export function useHostCredentials({
  connection,
  setConnection,
  isSaveToggleDisabled,
}: Pick<FlowPageProps, "connection" | "setConnection" | "isSaveToggleDisabled">) {
  const runner = useWorkflows();
  const storedHost = useSelector((state: RootState) => hostByIdSelector(state, connection.host.local_id));
  const canAttachIdentity = storedHost !== undefined && !isSaveToggleDisabled;

  /** The connection continues while the records are saved; a failed save is no reason to end it. */
  const save = (credentials: Credentials, changes: Partial<Pick<Host, "address">> = {}) => {
    if (!storedHost || !canAttachIdentity) return;
    const { protocol } = connection;
    const identity = ownIdentityOf(storedHost, protocol);
    const saving = identity?.is_visible
      ? dispatchRequest(runner, setIdentity, identityWith(identity, credentials))
      : dispatchRequest(runner, saveHost, {
          host: withPortOf(connection, withCredentials(storedHost.clone(changes), protocol, credentials)),
        });
    saving.catch((error) => logger.exception("Credentials could not be saved", error));
  };

  /** Returns the host with the credentials, which this window keeps for reconnecting. */
  const use = (credentials: Credentials, changes: Partial<Pick<Host, "address">> = {}): Host => {
    const host = withCredentials(connection.host.clone(changes), connection.protocol, credentials);
    setConnection(connection.clone({ host }), { shouldNotifyUpdate: false });
    return host;
  };

  return { canAttachIdentity, save, use };
}

/** A port that was entered for this connection is saved along with the host. */
function withPortOf({ host: { ssh_config, telnet_config }, protocol }: Connection, host: Host): Host {
  const name = getAllowedConfigName(protocol);
  const port = name === "ssh_config" ? ssh_config?.port : telnet_config?.port;
  const config = name && host[name];
  if (config && port) config.port = port;
  return host;
}
