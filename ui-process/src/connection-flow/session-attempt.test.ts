/*
 * Runs file sessions through one session attempt against a real SSH server, to check which of them
 * count as successful. The first is abandoned during the success delay, the second is replaced
 * during it, and the third is left to finish. Reported successes and logins still alive on the
 * server are both checked.
 */
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { test } from "node:test";
import { setTimeout as delay } from "node:timers/promises";
import type { Connection } from "#shared/connecting/connection.ts";
import { rootReducer } from "#shared/state/root-reducer.ts";
import { startServiceHost } from "#testing/service-host.ts";
import { ownUserName, testConnection, testHost } from "#testing/ssh-connection.ts";
import { makeSshKey, startSshd } from "#testing/sshd.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { createSessionAttempt } from "./session-attempt.ts";

test("a session that closes during the success delay does not count, and the next one does", async (t) => {
  const key = makeSshKey(t, "ed25519");
  const sshd = await startSshd(t, [`AuthorizedKeysFile ${key.file}.pub`]);
  // The kernel separates child process ids with spaces. An idle server gives an empty string,
  // which splits into one empty item, so filter(Boolean) is needed to get 0.
  const logins = () =>
    readFileSync(`/proc/${sshd.pid}/task/${sshd.pid}/children`, "utf8").split(" ").filter(Boolean).length;
  const { client } = await (await startServiceHost(t)).connect();
  const identity = { username: ownUserName, ssh_key: { private_key: key.privateKey } };
  const { connection } = testConnection(t, testHost(sshd.port, { identity }));
  const state = rootReducer(undefined, { type: "" });
  let opened = Promise.withResolvers<void>();
  const succeeded: Connection[] = [];
  const attempt = createSessionAttempt({
    connection,
    store: { getState: () => state, dispatch: (action: unknown) => action } as never,
    openSession: (given) =>
      new Promise((resolve) => {
        const delegate = { ...given.delegate, hostVerifier: connection.delegate.hostVerifier };
        void client.fs(given.clone({ delegate }), {
          onReady(files) {
            opened.resolve();
            resolve(files);
          },
          onFinished() {},
        });
      }),
    onSucceeded: (_session, given) => succeeded.push(given),
  });

  const closed = attempt.connect();
  await opened.promise;
  assert.equal(logins(), 1);
  // The session is open, so the connector is now in its one-second wait; it must find the
  // connection aborted afterwards and not reach onSucceeded.
  attempt.abandon();
  await closed;
  while (logins() > 0) await delay(20);

  // onReady reads this variable when it fires, so the fresh promise has to be in place before the
  // next connect.
  opened = Promise.withResolvers();
  const replaced = attempt.connect();
  await opened.promise;
  await Promise.all([replaced, attempt.startOver()]);
  assert.equal(succeeded.length, 1);
  await delay(1000);
  // The server's process for the closed session can take a while to end.
  await untilEqual(logins, 1);
});
