import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { sign } from "#native/libfido2/sign.ts";
import { getSecurityKeyApplication } from "#native/libvellmar/key-reader.ts";
import { openPrivateKey } from "#native/libvellmar/private-key.ts";
import { derivePublicKey } from "#native/libvellmar/public-key.ts";
import { FIDO2_MODULE } from "#shared/channels.ts";
import { type Fido2Module, PIN_REQUIRED } from "#shared/fido/devices.ts";
import { connectedLinks } from "#testing/connected-links.ts";
import { SoftwareFidoDevice } from "#testing/software-fido-device.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { FidoSignServer } from "./fido-sign-server.ts";
import { serveDevices } from "./serve-devices.ts";

const options = { user: "tester", isUserPresence: true, isPIN: false, pin: "" };

function startServer(t: TestContext, pin?: string) {
  const device = new SoftwareFidoDevice(t, { pin });
  process.env.VELLMAR_FIDO_DEVICES = device.path;
  const server = new FidoSignServer(sign);
  const connect = () => {
    const [link, served] = connectedLinks();
    const gone = Promise.all([server.serve(served), serveDevices(served, server)]);
    return { link, gone, fido2: link.use<Fido2Module>(FIDO2_MODULE) };
  };
  return { device, connect };
}

test("libfido2 makes a key behind the PIN, and ssh-keygen reads its file", async (t) => {
  const { device, connect } = startServer(t, "1234");
  const { fido2 } = connect();
  const isListed = async () => (await fido2.getDevicesInfo()).some(({ path }) => path === device.path);
  assert.equal(await isListed(), false);
  await assert.rejects(fido2.generate(device.path, options), /Device not found/);
  await device.plugIn();
  assert.equal(await isListed(), true);

  await assert.rejects(fido2.generate(device.path, { ...options, pin: "4321" }), /PIN invalid/);
  assert.deepEqual(await fido2.getDetailedDeviceInfo(device.path), { pinProtection: "set", pinAttempts: 7 });
  const made = fido2.generate(device.path, { ...options, pin: "1234", isUserPresence: false, isPIN: true });
  await device.touch();
  const pair = await fido2.convertSkKeyInfoToSshKey(await made, { password: "secret", rounds: 16 });

  const file = join(temporaryFolder(t), "key");
  writeFileSync(file, pair.private_key, { mode: 0o600 });
  assert.equal(
    execFileSync("ssh-keygen", ["-y", "-P", "secret", "-f", file], { encoding: "utf8" }).trim(),
    pair.public_key,
  );
  assert.equal(getSecurityKeyApplication(pair.private_key), "ssh:vellmar");
  assert.equal((await openPrivateKey(pair.private_key, "secret")).securityKey?.flags, PIN_REQUIRED);
  assert.deepEqual(await derivePublicKey(pair.private_key, "secret"), {
    publicKey: pair.public_key,
    signsWithoutTouch: true,
  });
});

test("a client that leaves cancels its touch, and the next one gets its turn", async (t) => {
  const { device, connect } = startServer(t);
  await device.plugIn();
  const [leaving, next] = [connect(), connect()];
  leaving.fido2.generate(device.path, options).catch(() => {});
  await device.untilBlinking();
  const details = next.fido2.getDetailedDeviceInfo(device.path);
  leaving.link.close();
  await device.untilBlinking(false);
  await leaving.gone;
  assert.deepEqual(await details, { pinProtection: "unset" });
});
