import assert from "node:assert/strict";
import { delimiter } from "node:path";
import { type TestContext, test } from "node:test";
import { getDetailedDeviceInfo } from "#native/libfido2/devices.ts";
import { generate } from "#native/libfido2/generate.ts";
import { sign } from "#native/libfido2/sign.ts";
import { convertSkKeyInfoToSshKey } from "#native/libvellmar/key-writer.ts";
import type { ConnectionDelegate } from "#shared/connecting/connection-delegate.ts";
import { hardwareKeyEntry } from "#shared/connecting/key-selection.ts";
import { HardwareKey, WINDOWS_HELLO_STORAGE_NAME } from "#shared/records/hardware-key.ts";
import { SoftwareFidoDevice } from "#testing/software-fido-device.ts";
import { testConnection, testHost } from "#testing/ssh-connection.ts";
import { openShell } from "#testing/test-shell.ts";
import { DeviceSignatures } from "./device-signatures.ts";
import { makeSshProvider, startTestHost } from "./test-host.ts";

const PIN = "1234";

/** A host that lets in with a key on a device that asks for a touch, and for its PIN if it has one. */
async function startKeyedHost(
  t: TestContext,
  { pin, hidesCredentials }: { pin?: string; hidesCredentials?: boolean } = { pin: PIN },
) {
  const device = new SoftwareFidoDevice(t, { pin, hidesCredentials });
  process.env.VELLMAR_FIDO_DEVICES = device.path;
  await device.plugIn();
  const options = {
    application: "ssh:",
    user: "tester",
    isUserPresence: true,
    isPIN: Boolean(pin),
    pin: pin ?? "",
  };
  const made = generate(device.path, options, new AbortController().signal);
  await device.touch();
  const key = await convertSkKeyInfoToSshKey(await made, { password: "", rounds: 16 });
  const { sshd } = await startTestHost(t, [], [key.public_key]);
  const provider = makeSshProvider(t, {
    securityKeys: { fido2Sign: async (info) => (await sign(info)).data, removeSign: async () => {} },
  });
  const identity = { ssh_key: { private_key: key.private_key } };
  const host = testHost(sshd.port, { identity, agent_forwarding: true });
  const connect = (answers: Partial<ConnectionDelegate>) =>
    openShell(provider, testConnection(t, host, answers).connection);
  return { device, connect, port: sshd.port };
}

test("a security key is asked for until it signs, and says what was wrong", async (t) => {
  const { device, connect } = await startKeyedHost(t);
  const refusals: unknown[] = [];
  const answerPins = (...pins: (string | null)[]): Partial<ConnectionDelegate> => ({
    requestPIN(answer, refusal) {
      refusals.push(refusal);
      answer(pins.shift()!);
    },
  });
  const mistaken = connect(answerPins("wrong", PIN));
  await device.touch();
  (await mistaken).close();
  assert.deepEqual(refusals, [undefined, "The entered pin code is incorrect. 7 attempts left."]);

  await device.unplug();
  const reasons: string[] = [];
  const returning = connect({
    ...answerPins(PIN, PIN),
    async requestSecurityKey(reason, answer) {
      reasons.push(reason);
      await device.plugIn();
      answer(true);
    },
  });
  await device.touch();
  (await returning).close();
  assert.deepEqual(reasons, ["The device was disconnected. Please connect the device to retry."]);
});

for (const isHidden of [false, true]) {
  test(`the PIN of a ${isHidden ? "hidden " : ""}credential goes to no other security key`, async (t) => {
    const { device, connect } = await startKeyedHost(t, { pin: PIN, hidesCredentials: isHidden });
    const other = new SoftwareFidoDevice(t, { pin: "5678" });
    await other.plugIn();
    process.env.VELLMAR_FIDO_DEVICES = [other.path, device.path].join(delimiter);
    const opening = connect({ requestPIN: (answer) => answer(PIN) });
    // The first touch chooses the device, where it cannot be found out in another way.
    if (isHidden) await device.touch();
    await device.touch();
    (await opening).close();
    await other.untilBlinking(false);
    assert.equal((await getDetailedDeviceInfo(other.path)).pinAttempts, 8);
  });
}

test("an old security key logs in while another one is plugged in", async (t) => {
  const { device, connect } = await startKeyedHost(t, {});
  device.isOld = true;
  const other = new SoftwareFidoDevice(t);
  await other.plugIn();
  process.env.VELLMAR_FIDO_DEVICES = [other.path, device.path].join(delimiter);
  const opening = connect({});
  await device.touch();
  (await opening).close();
});

test("a login can go on without its security key, and must once that is blocked", async (t) => {
  const { connect } = await startKeyedHost(t);
  const goOn = (answers: Partial<ConnectionDelegate>) =>
    new Promise<string>((resolve) => {
      connect({ ...answers, requestAuthMethod: ([...methods]) => resolve(methods.join()) }).catch(() => {});
    });
  assert.match(await goOn({ requestPIN: (answer) => answer(null) }), /password/);
  const reasons: string[] = [];
  await goOn({
    requestPIN: (answer) => answer("wrong"),
    requestSecurityKey(reason, answer) {
      reasons.push(reason);
      answer(false);
    },
  });
  assert.deepEqual(reasons, ["The device was blocked by too many wrong pin codes. It must be reset."]);
});

test("programs on the host go on without a key that has to ask, because nobody is asked after the login", async (t) => {
  const { device, connect, port } = await startKeyedHost(t);
  const pins = [PIN];
  const opening = connect({ requestPIN: (answer) => pins.length > 0 && answer(pins.pop()!) });
  await device.touch();
  const open = await opening;
  const options = "-o BatchMode=yes -o StrictHostKeyChecking=no -o UserKnownHostsFile=/dev/null";
  open.sendData(`ssh -p ${port} ${options} 127.0.0.1; echo "[over $?]"\r`);
  await open.waitFor("[over 255]");
  assert.match(open.output, /agent refused operation/);

  const { connection } = testConnection(t, testHost(port), { requestSignature: () => new Promise(() => {}) });
  const noDevices = { fido2Sign: async () => new Uint8Array(), removeSign: async () => {} };
  const key = hardwareKeyEntry(new HardwareKey({ storage: WINDOWS_HELLO_STORAGE_NAME }));
  const signatures = new DeviceSignatures(connection, "regular", noDevices);
  assert.equal((await signatures.sign(key, Buffer.from("data"), { isLogin: false })).length, 0);
});
