import { useSelector, useStore } from "react-redux";
import { saveHost, setIdentity } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { Host } from "#shared/records/host.ts";
import { getAllowedConfigName } from "#shared/records/protocols.ts";
import { hostByIdSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { canEditVaultDataSelector } from "#shared/state/vaults.ts";
import { maybeApplySharingMode } from "#shared/vaults/credentials-placement.ts";
import { useWorkflows } from "../base/window/common-providers.tsx";
import { withOwnCredentials } from "../forms/saving/own-credentials.ts";
import type { FlowPageProps } from "./page-props.ts";
import { type Credentials, identityWith, ownIdentityOf, withCredentials } from "./with-credentials.ts";

/** Logs in with what the user enters, and has it saved if they want to and are allowed to. */
export function useHostCredentials({
  connection,
  saves,
  setConnection,
  isSaveToggleDisabled,
}: Pick<FlowPageProps, "connection" | "saves" | "setConnection" | "isSaveToggleDisabled">) {
  const runner = useWorkflows();
  const { getState } = useStore<RootState>();
  const { protocol, host } = connection;
  const findStoredHost = (state: RootState) => hostByIdSelector(state, host.local_id);
  const current = useSelector(findStoredHost);
  const canAttachIdentity = current !== undefined && !isSaveToggleDisabled;
  const currentIdentity = current && ownIdentityOf(current, protocol);
  /** The vault into which a password is saved. */
  const place = maybeApplySharingMode(currentIdentity?.is_visible ? currentIdentity : current);

  /** Changes the record that the host logs in with, as it is now. */
  const store = async (credentials: Credentials, changes: Partial<Pick<Host, "address">> = {}) => {
    const storedHost = findStoredHost(getState());
    if (!storedHost) return;
    const identity = ownIdentityOf(storedHost, protocol);
    if (identity?.is_visible) {
      await dispatchRequest(runner, setIdentity, identityWith(identity, credentials));
    } else {
      const changed = withPortOf(
        connection,
        withCredentials(storedHost.clone(changes), protocol, credentials),
      );
      const isEditable = canEditVaultDataSelector(getState(), storedHost);
      const savable = isEditable ? changed : withOwnCredentials(storedHost, changed);
      if (savable) await dispatchRequest(runner, saveHost, { host: new Host(savable) });
    }
  };

  /** Stores the credentials once the server has let the user in with them. */
  const save = (credentials: Credentials, changes?: Partial<Pick<Host, "address">>) => {
    if (!canAttachIdentity) return;
    const isSecret = Boolean(credentials.password || credentials.ssh_key || credentials.hardware_key);
    saves.add(connection.id, isSecret ? "credential" : "details", () => store(credentials, changes));
  };

  /** Returns the host with the credentials, which this window keeps for reconnecting. */
  const use = (credentials: Credentials, changes: Partial<Pick<Host, "address">> = {}): Host => {
    const completed = withCredentials(host.clone(changes), protocol, credentials);
    setConnection(connection.clone({ host: completed }), { shouldNotifyUpdate: false });
    return completed;
  };

  return { canAttachIdentity, place, save, store, use };
}

/** A port that was entered for this connection is saved along with the host. */
function withPortOf({ host: { ssh_config, telnet_config }, protocol }: Connection, host: Host): Host {
  const name = getAllowedConfigName(protocol);
  const port = name === "ssh_config" ? ssh_config?.port : telnet_config?.port;
  const config = name && host[name];
  if (config && port) config.port = port;
  return host;
}
