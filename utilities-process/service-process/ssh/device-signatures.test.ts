import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { generate } from "#native/libfido2/generate.ts";
import { sign } from "#native/libfido2/sign.ts";
import { convertSkKeyInfoToSshKey } from "#native/libvellmar/key-writer.ts";
import type { ConnectionDelegate } from "#shared/connecting/connection-delegate.ts";
import { SoftwareFidoDevice } from "#testing/software-fido-device.ts";
import { testConnection, testHost } from "#testing/ssh-connection.ts";
import { openShell } from "#testing/test-shell.ts";
import { makeSshProvider, startTestHost } from "./test-host.ts";

const PIN = "1234";

/** A host that lets in with a key on a device that asks for its PIN and a touch. */
async function startKeyedHost(t: TestContext) {
  const device = new SoftwareFidoDevice(t, { pin: PIN });
  process.env.VELLMAR_FIDO_DEVICES = device.path;
  await device.plugIn();
  const options = { application: "ssh:", user: "tester", isUserPresence: true, isPIN: true, pin: PIN };
  const made = generate(device.path, options, new AbortController().signal);
  await device.touch();
  const key = await convertSkKeyInfoToSshKey(await made, { password: "", rounds: 16 });
  const { sshd } = await startTestHost(t, [], [key.public_key]);
  const provider = makeSshProvider(t, {
    securityKeys: { fido2Sign: async (info) => (await sign(info)).data, removeSign: async () => {} },
  });
  const host = testHost(sshd.port, { identity: { ssh_key: { private_key: key.private_key } } });
  const connect = (answers: Partial<ConnectionDelegate>) =>
    openShell(provider, testConnection(t, host, answers).connection);
  return { device, connect };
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
