/*
 * Runs connector sessions against a real SSH server and counts both the reported successes and the
 * server's open logins. The first run is given up right after its session opens; then two runs
 * overlap, and one success and one login must remain.
 */
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { test } from "node:test";
import { setTimeout as delay } from "node:timers/promises";
import type { Connection } from "#shared/connecting/connection.ts";
import { startServiceHost } from "#testing/service-host.ts";
import { ownUserName, testConnection, testHost } from "#testing/ssh-connection.ts";
import { makeSshKey, startSshd } from "#testing/sshd.ts";
import type { FlowHandlers } from "./connection-flow-delegate.ts";
import { ConnectorRuns } from "./connector-runs.ts";

test("a session that closes during the success delay does not count, and the next one does", async (t) => {
  const key = makeSshKey(t, "ed25519");
  const sshd = await startSshd(t, [`AuthorizedKeysFile ${key.file}.pub`]);
  // Counts the server's child processes through /proc, so it needs Linux. The ids are separated by
  // spaces, and the filter drops the empty piece after the last one: "12 15 " gives 2.
  const logins = () =>
    readFileSync(`/proc/${sshd.pid}/task/${sshd.pid}/children`, "utf8").split(" ").filter(Boolean).length;
  const { client } = await (await startServiceHost(t)).connect();
  const identity = { username: ownUserName, ssh_key: { private_key: key.privateKey } };
  const { connection } = testConnection(t, testHost(sshd.port, { identity }));
  // Replaced before the second round; onReady reads the variable when called, so it resolves the
  // current promise.
  let opened = Promise.withResolvers<void>();
  const succeeded: Connection[] = [];
  const runs = new ConnectorRuns({
    getHandlers: () => ({ onShellIntegrationStatus() {} }) as unknown as FlowHandlers,
    openSession: (attempt) =>
      new Promise((resolve) => {
        void client.fs(attempt, {
          onReady(files) {
            opened.resolve();
            resolve(files);
          },
          onFinished() {},
        });
      }),
    onSucceeded: (_session, attempt) => succeeded.push(attempt),
  });

  const closed = runs.run(connection, () => false);
  await opened.promise;
  assert.equal(logins(), 1);
  runs.giveUp();
  await closed;
  // Waits until the first login is gone, or it would be counted again at the end.
  while (logins() > 0) await delay(20);

  opened = Promise.withResolvers();
  const replaced = runs.run(connection, () => false);
  await opened.promise;
  await Promise.all([replaced, runs.run(connection, () => false)]);
  assert.equal(succeeded.length, 1);
  // Gives a surplus login time to end before the final count.
  await delay(200);
  assert.equal(logins(), 1);
});
