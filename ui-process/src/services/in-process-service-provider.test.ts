/*
 * Checks against a real SSH server that a shell opened over Mosh survives the loss of the login
 * that started it. Commands run through the same provider before and after the sessions are
 * dropped, and the shell is used last, to show that it still answers.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { startServiceHost } from "#testing/service-host.ts";
import { ownUserName, testConnection, testHost } from "#testing/ssh-connection.ts";
import { dropSessions, makeSshKey, startSshd } from "#testing/sshd.ts";
import { openShell } from "#testing/test-shell.ts";
import { InProcessServiceProvider } from "./in-process-service-provider.ts";

test("a Mosh session goes on when its login is lost, and so do the commands beside it", async (t) => {
  const key = makeSshKey(t, "ed25519");
  const sshd = await startSshd(t, [`AuthorizedKeysFile ${key.file}.pub`]);
  const { connect } = await startServiceHost(t);
  const provider = new InProcessServiceProvider(async () => (await connect()).link, {
    wait: () => new Promise(() => {}),
    forget() {},
  });
  const identity = { username: ownUserName, ssh_key: { private_key: key.privateKey } };
  const { connection, ends } = testConnection(t, testHost(sshd.port, { identity }), {}, { protocol: "mosh" });
  const shell = await openShell(provider, connection);
  assert.equal((await provider.exec(connection, "echo shared")).data, "shared\n");

  await dropSessions(sshd);

  // Nobody is asked about the host key, so the command can not be run unless the key is known.
  await assert.rejects(provider.exec(connection, "true"), { name: "Aborted Connection" });
  // The server's key is listed under the bracketed form that known_hosts uses for ports other than
  // 22, so the new login finds it.
  const known = connection.clone({
    sshKnownHosts: [{ hostnames: `[127.0.0.1]:${sshd.port}`, key: sshd.hostKey, marker: "" }] as never,
  });
  assert.equal((await provider.exec(known, "echo again")).data, "again\n");
  assert.deepEqual(ends, []);
  // The shell works out the sum, so the echo of the typed line can not match "still 42".
  shell.sendData("echo still $((40 + 2)); exit\r");
  await shell.waitFor("still 42");
  await shell.done;
  assert.deepEqual(ends, ["disconnected"]);
});
