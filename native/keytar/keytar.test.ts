/*
 * Drives `keytar` against a private session bus through the states a key store can be in: no bus,
 * no service, running, locked, stopped and restarted. The order matters, as entries stored early
 * are read again at the end, all through the one key store that `keytar` opened at first use.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { startSessionBus } from "#testing/key-store.ts";
import { keytar } from "./keytar.ts";

test("a real keyring stores passwords, and an unreachable one is an error", async (t) => {
  const bus = await startSessionBus(t);
  // Empty variables count as unset, so the call fails before it tries to connect.
  Object.assign(process.env, { DBUS_SESSION_BUS_ADDRESS: "", XDG_RUNTIME_DIR: "" });
  await assert.rejects(keytar.getPassword("service", "a"), {
    name: "NoKeyStoreError",
    message: /There is no session bus/,
  });
  Object.assign(process.env, bus.environment);
  const isAbsent = { name: "NoKeyStoreError", message: /org\.freedesktop\.secrets/ };
  await assert.rejects(keytar.getPassword("service", "a"), isAbsent);

  const keyring = await bus.startKeyring();
  assert.equal(await keytar.getPassword("service", "a"), null);
  await keytar.setPassword("service", "a", "first");
  await keytar.setPassword("service", "a", "Grüße");
  // An empty password must stay distinct from a missing entry, which reads as null.
  await keytar.setPassword("service", "b", "");
  await keytar.setPassword("other", "a", "not ours");
  assert.equal(await keytar.getPassword("service", "a"), "Grüße");
  assert.deepEqual(
    (await keytar.findCredentials("service")).toSorted((a, b) => a.account.localeCompare(b.account)),
    [
      { account: "a", password: "Grüße" },
      { account: "b", password: "" },
    ],
  );
  // Both calls are queued, so the second finds the entry already gone.
  const removed = await Promise.all(["b", "b"].map((account) => keytar.deletePassword("service", account)));
  assert.deepEqual(removed, [true, false]);

  keyring.lock();
  // The plain name matters: a locked store exists, so it must not look like an absent one.
  await assert.rejects(keytar.getPassword("service", "a"), { name: "Error", message: /locked/ });
  await assert.rejects(keytar.setPassword("service", "a", "lost"), /locked/);
  await keyring.stop();
  await assert.rejects(keytar.getPassword("service", "a"), isAbsent);
  await bus.startKeyring();
  assert.equal(await keytar.getPassword("service", "a"), "Grüße");
});
