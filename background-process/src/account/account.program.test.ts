import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { makeSshKey } from "#testing/sshd.ts";
import { readAllFiles, temporaryFolder } from "#testing/temporary-folder.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import { recordTraffic, settled, startDevice } from "./test-program.ts";

const email = "ada@example.com";
const password = "planted password";

test("an account survives a restart, and its secrets never cross the network", async (t) => {
  const cloudFolder = temporaryFolder(t);
  const service = await startTestCloud(t, cloudFolder);
  const wire = await recordTraffic(t, service);
  const device = await startDevice(t, wire);
  await settled(device);
  assert.equal(await device.isSigningIn(), false);

  await device.ask("SEND_EMAIL_VERIFICATION_CODE", { email });
  const code = /\d{8}/.exec(service.readMails()[0]!.text)![0];
  await device.ask("QUERY_WHETHER_EMAIL_VERIFICATION_CODE_IS_VALID", { email, code });
  await device.ask("EMAIL_SIGN_UP", { email, password, emailVerificationCode: code });
  const { privateKey } = makeSshKey(t, "ed25519");
  const key = await device.ask("SET_SSHKEY", {
    entity: { label: "planted key label", private_key: privateKey },
  });
  const identity = { is_visible: false, username: "planted user", password: "planted login", ssh_key: key };
  const ssh_config = { port: 2222, identity };
  await device.ask("SAVE_HOST", { host: { label: "planted host", address: "192.0.2.77", ssh_config } });
  await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  const { userDataPath } = device.program;
  await device.program.quit();

  const again = await startDevice(t, wire, { userDataPath });
  await settled(again);
  assert.equal(await again.isSigningIn(), false);
  await again.showsHosts("planted host");
  const user = await again.page.evaluate(() => storeForUi.store.getState().user);
  assert.deepEqual([user.username, user.account.is_email_confirmed], [email, true]);
  // These replace each other's runs, and each still answers with one that has ended well.
  await Promise.all([1, 2, 3].map(() => again.ask("SYNC_SEQUENTIALLY", "does-not-block-ui")));
  await again.program.quit();

  const keyBody = privateKey.split("\n")[2]!;
  // The folder is only made with the first report.
  const reports = join(userDataPath, "crash-reports");
  for (const [place, content] of Object.entries({
    "the service's files": readAllFiles(cloudFolder),
    "what went over the wire": wire.read(),
    "the crash reports": existsSync(reports) ? readAllFiles(reports) : "",
    "the console": device.program.output() + again.program.output(),
  })) {
    for (const secret of ["planted", "192.0.2.77", keyBody]) {
      assert.ok(!content.includes(secret), `${place} hold "${secret}"`);
    }
  }
});
