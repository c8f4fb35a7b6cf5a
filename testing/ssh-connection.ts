import { userInfo } from "node:os";
import type { TestContext } from "node:test";
import { Connection, type ConnectionInit } from "#shared/connecting/connection.ts";
import type { ConnectionDelegate, ConnectionFailure } from "#shared/connecting/connection-delegate.ts";
import { inertDelegate } from "#shared/connecting/connection-delegates.ts";
import type { Init } from "#shared/records/base-entity.ts";
import type { HostFields } from "#shared/records/host.ts";
import type { SshConfigFields } from "#shared/records/ssh-config.ts";

/** A server that does not run as root only lets its own user log in. */
export const ownUserName = userInfo().username;

/** A host on this machine, reached as the user who runs the tests unless the settings say otherwise. */
export function testHost(port: number, settings: Init<SshConfigFields> = {}): Init<HostFields> {
  const identity = { username: ownUserName, ...settings.identity };
  return { address: "127.0.0.1", os_name: "linux", ssh_config: { port, ...settings, identity } };
}

/** A connection that remembers how it has ended, and accepts every host key unless `answers` say otherwise. */
export function testConnection(
  test: TestContext,
  host: Init<HostFields>,
  answers: Partial<ConnectionDelegate> = {},
  fields: ConnectionInit = {},
) {
  const log: string[] = [];
  /** The reported ends of the connection; there must be exactly one. */
  const ends: string[] = [];
  const failures: ConnectionFailure[] = [];
  const delegate: ConnectionDelegate = {
    ...inertDelegate,
    hostVerifier: (_server, _result, _hash, _key, _type, answer) => answer(true),
    onLogMessage: (line) => log.push(line),
    ...answers,
    onDisconnect: (reason) => ends.push(reason ?? "disconnected"),
    onError(failure) {
      failures.push(failure);
      ends.push(`error: ${failure.message}`);
    },
  };
  const connection = new Connection({ protocol: "ssh", host, delegate, ...fields });
  test.after(() => connection.abort());
  return { connection, log, ends, failures };
}
