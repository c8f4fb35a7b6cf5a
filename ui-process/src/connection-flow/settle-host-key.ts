import type { Action } from "#shared/actions/create-action.ts";
import { addKnownHost } from "#shared/actions/entities.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import type { HostKeyCheckResult, ServerAddress } from "#shared/connecting/connection-delegate.ts";
import { knownHostsFor } from "#shared/connecting/known-hosts-for.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { KnownHost, type KnownHostFields } from "#shared/records/known-host.ts";
import type { Placed } from "#shared/vaults/vault-record.ts";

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
  knownHosts: readonly KnownHostFields[];
  canEditHost: boolean;
  dispatch: (action: Action) => unknown;
}

/** Whether the key has been accepted for this server since it was checked, for example in another tab. */
export function isKeyRecorded(
  { config, pubKey }: HostKeyQuestion,
  host: Placed,
  knownHosts: readonly KnownHostFields[],
): boolean {
  const name = KnownHost.buildHostName(config.host, config.port);
  return knownHostsFor(host, knownHosts).some(
    ({ hostnames, key, marker }) => hostnames === name && key === pubKey && !marker,
  );
}

/**
 * Answers for the user when there is nothing to ask: they have accepted the key meanwhile, or before known hosts were
 * records, or it has been revoked.
 */
export function settleHostKey(
  question: HostKeyQuestion,
  { connection, knownHosts, canEditHost, dispatch }: Context,
): "accepted" | "refused" | undefined {
  const { config, checkResult, fingerprint, pubKey, callback } = question;
  const { host, port } = config;
  if (LocalStorage.getDeprecatedHostHashForUser(host, port) === fingerprint) {
    callback(true);
    dispatch(addKnownHost(KnownHost.createFromConnection({ host, port, pubKey, canEditHost }, connection)));
    LocalStorage.removeDeprecatedHostHashForUser(host, port);
    return "accepted";
  }
  if (checkResult !== "failure") {
    if (!isKeyRecorded(question, connection.host, knownHosts)) return undefined;
    callback(true);
    return "accepted";
  }
  callback(false);
  return "refused";
}
