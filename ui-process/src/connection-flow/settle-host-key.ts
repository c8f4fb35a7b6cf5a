import type { Action } from "#shared/actions/create-action.ts";
import { addKnownHost } from "#shared/actions/entities.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import type { HostKeyCheckResult, ServerAddress } from "#shared/connecting/connection-delegate.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { KnownHost } from "#shared/records/known-host.ts";
import type { ConnectionFlowRequest } from "./connection-flow-requests.ts";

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
  { data }: ConnectionFlowRequest,
  { connection, canEditHost, dispatch }: Context,
): { isSettled: boolean; isRefused?: true } {
  const { config, checkResult, fingerprint, pubKey, callback } = data as unknown as HostKeyQuestion;
  const { host, port } = config;
  if (LocalStorage.getDeprecatedHostHashForUser(host, port) === fingerprint) {
    callback(true);
    dispatch(addKnownHost(KnownHost.createFromConnection({ host, port, pubKey, canEditHost }, connection)));
    LocalStorage.removeDeprecatedHostHashForUser(host, port);
    return { isSettled: true };
  }
  if (checkResult !== "failure") return { isSettled: false };
  callback(false);
  return { isSettled: true, isRefused: true };
}
