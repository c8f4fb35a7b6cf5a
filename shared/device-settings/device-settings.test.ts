/*
 * Checks how copies of the settings in several processes stay in step with the main one and with
 * its file. Connected links stand in for the process boundary, so most tests run main and its
 * followers in one process; only the kill test forks real writers. Changes travel from a follower
 * to main and back as announcements, which is why the tests await saved() before they compare
 * copies. The last test works on the shared deviceSettings through LocalStorage instead.
 */
import assert from "node:assert/strict";
import { fork } from "node:child_process";
import { once } from "node:events";
import { readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { connectedLinks } from "#testing/connected-links.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { crashReporting } from "../logger/logger.ts";
import { SettingsFile } from "../node/settings-file.ts";
import { DeviceSettings, deviceSettings } from "./device-settings.ts";
import { LocalStorage } from "./local-storage.ts";

function follow(file: SettingsFile, isPage = false): DeviceSettings {
  const [main, other] = connectedLinks();
  const settings = new DeviceSettings();
  // The argument file.share(main, isPage) is evaluated first, and the texts it returns are what
  // the new copy starts from.
  settings.follow(other, file.share(main, isPage));
  return settings;
}

test("every process reads its own change at once, and all agree in the end", async (t) => {
  const folder = temporaryFolder(t);
  const main = new DeviceSettings();
  const file = new SettingsFile(folder, main);
  const [one, other] = [follow(file), follow(file)];

  // Main gets "one" and then "other". The second follower ignores the announcement of "one", as
  // its own change is still unconfirmed; the first has its confirmation by the time "other"
  // arrives, and takes it. So both end with "other".
  one.setItem("a", "one");
  other.setItem("a", "other");
  other.setItem("b", "kept");
  assert.deepEqual([one.getItem("a"), other.getItem("a")], ["one", "other"]);
  main.setItem("c", "from main");
  // The change to b has not reached this copy yet, so removeItem finds nothing, sends nothing, and
  // b stays "kept".
  one.removeItem("b");
  await Promise.all([one.saved(), other.saved()]);

  const agreed = main.getTexts();
  assert.deepEqual(agreed, { a: "other", b: "kept", c: "from main" });
  assert.deepEqual([one.getTexts(), other.getTexts()], [agreed, agreed]);
  // A second SettingsFile on the same folder shows what is on disk, not what main has in memory.
  assert.deepEqual(new SettingsFile(folder, new DeviceSettings()).share(connectedLinks()[0], false), agreed);
  assert.equal(statSync(join(folder, "device-settings.json")).mode & 0o777, 0o600);
});

test("a page can neither read nor change keys and credentials", async (t) => {
  t.after(crashReporting.start(() => {}));
  const main = new DeviceSettings();
  const file = new SettingsFile(temporaryFolder(t), main);
  main.setItem("localKey", '"k"');
  main.setItem("keep_alive_interval", "5");
  const page = follow(file, true);
  assert.deepEqual(page.getTexts(), { keep_alive_interval: "5" });

  // This is set after the page began to follow, so it tests the announcements; the assertion above
  // tested the texts handed over at the start.
  main.setItem("apiKey", '"sealed"');
  page.setItem("localKey", '"forged"');
  page.setItem("keep_alive_interval", "6");
  await page.saved();
  assert.equal(page.getItem("apiKey"), null);
  assert.deepEqual([main.getItem("localKey"), main.getItem("keep_alive_interval")], ['"k"', "6"]);
});

test("a damaged file is moved aside, and a write failure is reported to those who wait for it", async (t) => {
  t.after(crashReporting.start(() => {}));
  const folder = temporaryFolder(t);
  writeFileSync(join(folder, "device-settings.json"), '{"localKey":');
  const settings = new DeviceSettings();
  new SettingsFile(folder, settings);
  assert.deepEqual(settings.getTexts(), {});
  const [kept] = readdirSync(folder);
  assert.equal(readFileSync(join(folder, kept!), "utf8"), '{"localKey":');

  const lost = new DeviceSettings();
  // The folder doesn't exist, so the write fails with ENOENT, and saved() has to pass that on.
  new SettingsFile(join(folder, "missing"), lost);
  lost.setItem("a", "1");
  await assert.rejects(lost.saved(), { code: "ENOENT" });
});

test("the file is intact and holds what was confirmed, whenever its writer is killed", async (t) => {
  const folders = Array.from({ length: 5 }, () => temporaryFolder(t));
  const script = new URL("../node/settings-file.child.ts", import.meta.url);
  await Promise.all(
    folders.map(async (folder) => {
      // The 20 writers of a folder run one after another, so each starts from the file that the
      // killed one before it left behind.
      for (let kill = 0; kill < 20; kill++) {
        const writer = fork(script, [folder]);
        let confirmed = 0;
        writer.on("message", (round) => {
          confirmed = Number(round);
          // Random, so that the writer is killed at a different point each time.
          if (Math.random() < 0.3) writer.kill("SIGKILL");
        });
        // The file may still change until the writer has exited.
        await once(writer, "exit");
        const { first, last, filling } = JSON.parse(
          readFileSync(join(folder, "device-settings.json"), "utf8"),
        );
        // Equal numbers in first, last and filling show that the file holds a single round and no
        // mixture of two. The round may be higher than the confirmed one, since a writer can die
        // after saving but before its message arrives. The check for more than 0 makes sure that
        // something was confirmed at all.
        assert.ok(
          first === last && filling.endsWith(`x${first}`) && Number(first) >= confirmed && confirmed > 0,
        );
      }
    }),
  );
});

test("a value is stored in its own form, taken once, and null or false when it is absent", () => {
  const { hostHashKey } = LocalStorage;
  assert.deepEqual([hostHashKey("h", 22), hostHashKey("h"), hostHashKey("h", 2222)], ["h", "h", "[h]:2222"]);

  assert.equal(LocalStorage.takeFontFamily(), null);
  deviceSettings.setItem("settings_font_family", "Mono");
  assert.deepEqual([LocalStorage.takeFontFamily(), LocalStorage.takeFontFamily()], ["Mono", null]);

  assert.equal(LocalStorage.getLocalKeyIsReady(), false);
  LocalStorage.setLocalKeyIsReady();
  assert.equal(LocalStorage.getLocalKeyIsReady(), true);
  assert.equal(LocalStorage.getCredential("apiKey"), null);
  deviceSettings.setItem("localhost", "");
  assert.equal(LocalStorage.getDeprecatedLocalhost(), null);

  LocalStorage.setAllKnownHosts({ h: "1", "[h]:23": "2" });
  // Port 23 gives the key "[h]:23", so the entry "h" for port 22 must survive.
  LocalStorage.removeDeprecatedHostHashForUser("h", 23);
  assert.deepEqual(LocalStorage.getAllKnownHosts(), { h: "1" });
  assert.deepEqual(
    [LocalStorage.getDeprecatedHostHashForUser("h", 22), LocalStorage.getDeprecatedHostHashForUser("h", 23)],
    ["1", null],
  );
});
