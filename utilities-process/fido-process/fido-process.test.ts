/*
 * Tests signing with a security key in a separate utility process, whose device is played by a
 * software key in the test. A signature stays pending until the test calls `touch`, which lets the
 * tests arrange who holds the device and who waits. They cover the queue between connections, a
 * login to an SSH server after another client has gone, and the refusal of malformed requests.
 */
import assert from "node:assert/strict";
import { EventEmitter, once } from "node:events";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout as delay } from "node:timers/promises";
import type { FidoSignMessage } from "#shared/fido/messages.ts";
import { SecurityKeys } from "#shared/fido/security-keys.ts";
import { connectIpcSocket } from "#shared/node/ipc-socket.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { startServiceHost } from "#testing/service-host.ts";
import { makeSoftwareSecurityKey } from "#testing/software-security-key.ts";
import { testConnection, testHost } from "#testing/ssh-connection.ts";
import { openShell } from "#testing/test-shell.ts";
import { FidoProcessAllocator } from "../../main-process/utility-processes/fido-process-allocator.ts";
import { UtilityProcess } from "../../main-process/utility-processes/utility-process.ts";
import { startTestHost } from "../service-process/ssh/test-host.ts";

/** A FIDO process whose device waits for a touch before it signs. */
function startFidoProcess(t: TestContext) {
  const key = makeSoftwareSecurityKey();
  const started: UtilityProcess[] = [];
  const device = new EventEmitter();
  // Holds the resolver of each signature that is waiting, oldest first.
  const touches: (() => void)[] = [];
  // The resolver is queued before "blink" is emitted, so whoever is woken by the event finds it
  // there.
  const sign = async (info: FidoSignMessage["info"]) => {
    await new Promise<void>((touch) => {
      touches.push(touch);
      device.emit("blink");
    });
    return { data: key.sign(info) };
  };
  // Looks at the queue before listening, so a request that arrived earlier is not missed.
  const blinks = async () => {
    while (touches.length === 0) await once(device, "blink");
  };
  // Records each process that it starts, so that tests can await its exit and count how many were
  // needed.
  const allocator = new FidoProcessAllocator(() => {
    const script = join(import.meta.dirname, "test-device.process.ts");
    const process = new UtilityProcess(script, (link) => {
      // The signing function stays in the test and is offered to the process over the link.
      link.provide("device", { sign });
      return { deviceSettings: {}, userId: "" };
    });
    started.push(process);
    return process;
  });
  t.after(() => allocator.closeAllServiceProcesses());
  return {
    key,
    started,
    requestFidoProcess: () => allocator.allocate(),
    /** Resolves once the device is waiting for a touch. */
    blinks,
    // May be called before the request has arrived, since it first waits for one. It then answers
    // the oldest request only.
    async touch() {
      await blinks();
      touches.shift()!();
    },
  };
}

test("a key signs for one connection after another, and each knows which one it is waiting for", async (t) => {
  useTestEnvironment(t);
  const fido = startFidoProcess(t);
  const keys = new SecurityKeys(async () => connectIpcSocket(await fido.requestFidoProcess()));
  const { keyHandle, publicKey } = fido.key;
  const info = { keyHandle, publicKey, data: Buffer.from("data"), application: "ssh:", flags: 1, pin: "" };
  const progress: Record<string, (string | null)[]> = { a: [], b: [], c: [] };
  const sign = (id: string) =>
    keys.fido2Sign(info, { id, name: `Host ${id}` }, (name) => void progress[id]!.push(name));

  const first = sign("a");
  // Makes sure that "a" holds the device before the others ask; otherwise the names they report
  // could differ.
  await fido.blinks();
  const second = sign("b");
  const third = sign("c");
  // Waits until both have reported something, as `every` would also pass on empty lists.
  while (progress.b!.length === 0 || progress.c!.length === 0) await delay(10);
  assert.ok([...progress.b!, ...progress.c!].every((name) => name === "Host a"));

  // The expectation is attached before the removal, so that the rejection already has a handler
  // when it occurs.
  const removed = assert.rejects(third, { name: "CancelledByUser", message: "Cancelled by user" });
  // The request of "a" is already at the device, so removing it doesn't reject it: `first` still
  // resolves after the touch. The waiting "c" is cancelled.
  await keys.removeSign("a");
  await keys.removeSign("c");
  await removed;
  await fido.touch();
  assert.equal((await first).length, 73);
  await fido.touch();
  await second;
  // A name says which connection is being waited for, and null that it is no longer another's
  // turn. So "b" ends with null, and "a" never sees a name.
  assert.equal(progress.b!.at(-1), null);
  assert.ok(progress.a!.every((name) => name === null));

  // The process exits with its last client; the next client gets a new one.
  await fido.started[0]!.exited;
  const later = sign("a");
  await fido.touch();
  await later;
  assert.equal(fido.started.length, 2);
});

test("an SSH server accepts the key's signature, and nothing is signed for a client that has gone", async (t) => {
  const fido = startFidoProcess(t);
  const { sshd } = await startTestHost(t, [], [fido.key.publicKey]);
  const identity = { ssh_key: { private_key: fido.key.privateKey } };
  const { connect } = await startServiceHost(t, fido);
  const { client } = await connect();

  const cancelled = testConnection(t, testHost(sshd.port, { identity }));
  const opening = openShell(client, cancelled.connection);
  // The first connection must be waiting at the device before the second one starts, so that
  // aborting it leaves a request behind.
  await fido.blinks();
  const touchesWanted: boolean[] = [];
  const waiting = testConnection(t, testHost(sshd.port, { identity }), {
    requestSKPresence: (isTouchRequired) => void touchesWanted.push(isTouchRequired),
  });
  const waitingShell = openShell(client, waiting.connection);
  cancelled.connection.abort();
  await assert.rejects(opening);
  assert.deepEqual(cancelled.ends, ["Forced to close by user"]);

  // The first client's touch request can't be withdrawn, unless the process has exited with it.
  await fido.touch();
  // The touch before this one went to the abandoned request; this one signs for the connection
  // that is still waiting.
  await fido.touch();
  await waitingShell;
  // The waiting connection asks its user for a touch exactly once, although another request was
  // ahead of it.
  assert.deepEqual(touchesWanted, [true]);
  assert.ok(sshd.log.some((line) => line.startsWith("Accepted publickey for")));
});

test("a malformed request is refused", async (t) => {
  useTestEnvironment(t);
  const { requestFidoProcess } = startFidoProcess(t);
  // Each message is paired with the name of the error that must come back; the one with a
  // `credentialId` is refused under a name of its own.
  const cases = [
    [{ id: "a" }, "Error"],
    [{ id: "a", name: "A" }, "Error"],
    [{ id: "a", name: "A", data: new Uint8Array(1), credentialId: "c" }, "WindowsHelloUnavailable"],
  ] as const;
  for (const [message, name] of cases) {
    const link = await connectIpcSocket(await requestFidoProcess());
    // Listens before the message is sent, so that the refusal can't arrive unheard.
    const refused = new Promise<Error>((resolve) => link.on("reject", resolve));
    link.emit("sign", message);
    assert.equal((await refused).name, name);
    // The next client connects in time to keep the process running.
    t.after(() => link.close());
  }
});
