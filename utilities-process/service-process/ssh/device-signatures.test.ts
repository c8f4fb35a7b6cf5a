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

test("a wrong PIN is asked for again with the attempts that are left, until the device is blocked", async (t) => {
  const { device, connect } = await startKeyedHost(t);
  const refusals: unknown[] = [];
  const answerPins = (...pins: string[]): Partial<ConnectionDelegate> => ({
    requestPIN(answer, refusal) {
      refusals.push(refusal);
      answer(pins.shift() ?? "wrong");
    },
  });
  const shell = connect(answerPins("wrong", PIN));
  await device.touch();
  (await shell).close();
  assert.deepEqual(refusals, [undefined, "The entered pin code is incorrect. 7 attempts left."]);

  const reason = await new Promise((resolve) => {
    const requestAuthMethod: ConnectionDelegate["requestAuthMethod"] = (_methods, _answer, refusal) =>
      resolve(refusal);
    connect({ ...answerPins(), requestAuthMethod }).catch(() => {});
  });
  assert.equal(refusals.at(-1), "The entered pin code is incorrect. 1 attempt left.");
  assert.equal(reason, "The device was blocked by too many wrong pin codes. It must be reset.");
});
