/*
 * Drives the key generation state machine with a fake FIDO2 module and a simulated clock, without
 * a real device or a window. startWizard builds the machine and starts it; each test then swaps
 * single answers of the fakes, sends events and waits with reaches for the next state. The tests
 * cover a failed save, a device that cannot be read for a while and a PIN that has no attempts
 * left.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { createActor, SimulatedClock, waitFor } from "xstate";
import type { Fido2DeviceDetails } from "#shared/fido/devices.ts";
import { defaultEncryptionOptions } from "../generation/generation-options.ts";
import {
  createFIDO2KeygenStateMachine,
  type Fido2KeygenContext,
  type Fido2KeygenResult,
} from "./fido2-keygen-machine.ts";

const device = { path: "/dev/key", manufacturer: "", product: "Key" };
const pair = { private_key: "private", public_key: "public" };

/**
 * By default the single listed device is chosen by itself, which brings the wizard to
 * keygenOptions; passing {} leaves the choice to the test.
 */
function startWizard(t: TestContext, input: Partial<Fido2KeygenContext> = { autoSelectSingleDevice: true }) {
  const module = {
    getDevicesInfo: t.mock.fn(async () => [device]),
    getDetailedDeviceInfo: t.mock.fn(async (): Promise<Fido2DeviceDetails> => ({ pinProtection: "unset" })),
    generate: t.mock.fn(async () => ({ publicKey: new Uint8Array(), keyHandle: new Uint8Array(), flags: 1 })),
    convertSkKeyInfoToSshKey: async () => pair,
  };
  const onKeygenResult = t.mock.fn(async (_: Fido2KeygenResult) => {});
  const fido2 = { load: async () => module, close() {} };
  // Delays in the machine pass only when a test calls increment, so the waits of 3000 ms take no
  // real time.
  const clock = new SimulatedClock();
  const machine = createFIDO2KeygenStateMachine({ fido2, onKeygenResult, onCancel() {} });
  const actor = createActor(machine, { input, clock }).start();
  t.after(() => actor.stop());
  const reaches = async (value: Parameters<ReturnType<typeof actor.getSnapshot>["matches"]>[0]) =>
    (await waitFor(actor, (state) => state.matches(value))).context;
  return { module, onKeygenResult, actor, clock, reaches };
}

const failWith = (message: string) => () => Promise.reject(new Error(message));

test("a failed save keeps the key for a retry, and the passphrase is handed over only if it is to be saved", async (t) => {
  const { module, onKeygenResult, actor, reaches } = startWizard(t);
  onKeygenResult.mock.mockImplementationOnce(failWith("Disk full"));
  await reaches("keygenOptions");
  const options = { ...defaultEncryptionOptions, passphrase: "secret", savePassphrase: false };
  // Both 15 and 10001 are outside the accepted range, and 10000 is still inside. The valid value
  // comes last, so the ADVANCE below can go on.
  for (const keyRounds of ["15", "10001", "10000"]) {
    actor.send({ type: "SET_ENCODING_OPTIONS", data: { ...options, keyRounds } });
    assert.equal(actor.getSnapshot().can({ type: "ADVANCE" }), keyRounds === "10000");
  }
  actor.send({ type: "ADVANCE" });
  assert.match((await reaches("failure")).error, /could not be saved/);
  actor.send({ type: "RETRY" });
  await reaches({ generateKey: "done" });
  // One call means that the retry saved the key already made, without asking the device for
  // another.
  assert.equal(module.generate.mock.callCount(), 1);
  const [result] = onKeygenResult.mock.calls[1]!.arguments;
  assert.deepEqual([result.sshKey, result.passphrase], [pair, undefined]);
});

test("a chosen device that cannot be read is waited for, also through a failed listing", async (t) => {
  const { module, actor, clock, reaches } = startWizard(t, {});
  await reaches({ selectFido2Device: "waiting" });
  assert.equal(actor.getSnapshot().can({ type: "ADVANCE" }), false);
  module.getDetailedDeviceInfo.mock.mockImplementationOnce(failWith("Device not found"));
  actor.send({ type: "SELECT_FIDO2_DEVICE", data: { u2fDevice: device } });
  actor.send({ type: "ADVANCE" });
  await reaches({ selectFido2Device: "waiting" });
  // The listing after the first 3000 ms fails, yet the earlier device list stays; the next one
  // succeeds, and the wizard goes on with the chosen device without another event.
  module.getDevicesInfo.mock.mockImplementationOnce(failWith("Busy"));
  clock.increment(3000);
  assert.deepEqual((await reaches({ selectFido2Device: "waiting" })).u2fDevices, [device]);
  clock.increment(3000);
  await reaches("keygenOptions");
});

test("the last wrong PIN leaves no way on but back, and no PIN is kept", async (t) => {
  const { module, actor, reaches } = startWizard(t);
  // Each read reports the count and then lowers it: 1 at the first and 0 at the next, so the wrong
  // PIN uses up the last attempt.
  let pinAttempts = 1;
  module.getDetailedDeviceInfo.mock.mockImplementation(async () => ({
    pinProtection: "set",
    pinAttempts: pinAttempts--,
  }));
  module.generate.mock.mockImplementation(failWith("PIN invalid"));
  await reaches("keygenOptions");
  actor.send({ type: "ADVANCE" });
  actor.send({ type: "SAVE_PIN", data: { pin: "0000" } });
  actor.send({ type: "ADVANCE" });
  const { error, keygenOptions } = await reaches("enterPin");
  assert.deepEqual([error, keygenOptions.pin], ["The entered pin code is incorrect.", ""]);
  actor.send({ type: "SAVE_PIN", data: { pin: "1234" } });
  // A new PIN has been entered, but with no attempts left it does not open the way on.
  assert.deepEqual(
    [actor.getSnapshot().can({ type: "ADVANCE" }), actor.getSnapshot().can({ type: "BACK" })],
    [false, true],
  );
});
