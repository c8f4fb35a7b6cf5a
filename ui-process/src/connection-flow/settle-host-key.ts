import type { Action } from "#shared/actions/create-action.ts";
import { addKnownHost } from "#shared/actions/entities.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import type { HostKeyCheckResult, ServerAddress } from "#shared/connecting/connection-delegate.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { KnownHost } from "#shared/records/known-host.ts";

export interface HostKeyQuestion {
  config: ServerAddress;
  checkResult: HostKeyCheckResult;
  fingerprint: string;
  pubKey: string;
  keyType: string;
  callback: (isAccepted: boolean) => void;
}

interface Context {
  connection: Connection;
  canEditHost: boolean;
  dispatch: (action: Action) => unknown;
}

/**
 * Answers for the user when there is nothing to ask: they trusted the key before known hosts were records, or it
 * has been revoked.
 */
export function settleHostKey(
  { config, checkResult, fingerprint, pubKey, callback }: HostKeyQuestion,
  { connection, canEditHost, dispatch }: Context,
): "accepted" | "refused" | undefined {
  const { host, port } = config;
  if (LocalStorage.getDeprecatedHostHashForUser(host, port) === fingerprint) {
    callback(true);
    dispatch(addKnownHost(KnownHost.createFromConnection({ host, port, pubKey, canEditHost }, connection)));
    LocalStorage.removeDeprecatedHostHashForUser(host, port);
    return "accepted";
  }
  if (checkResult !== "failure") return undefined;
  callback(false);
  return "refused";
}
