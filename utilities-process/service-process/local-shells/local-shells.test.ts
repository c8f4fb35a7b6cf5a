import assert from "node:assert/strict";
import { test } from "node:test";
import { startServiceHost } from "#testing/service-host.ts";
import { testConnection } from "#testing/ssh-connection.ts";
import { openShell } from "#testing/test-shell.ts";

test("a local shell runs in a service host and ends with it", async (t) => {
  const host = await startServiceHost(t);
  const { client } = await host.connect();
  const { connection, ends } = testConnection(t, {}, {}, { protocol: "local", shellPath: "/bin/bash" });
  const shell = await openShell(client, connection);
  shell.sendData("echo $((6 * 7)) $COLUMNS; exit\r");
  await shell.done;
  assert.match(shell.output, /42 80\r\n/);
  assert.deepEqual(ends, ["disconnected"]);
});
