import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { needsRoot } from "#testing/needs-root.ts";
import { startProgram } from "#testing/program.ts";
import { trustServer } from "#testing/saved-host.ts";
import { openSettings } from "#testing/settings.ts";
import { button, enter, field } from "#testing/sign-in.ts";
import { makeTestUser, startSshd } from "#testing/sshd.ts";
import { runOnce } from "#testing/tab-bar.ts";
import { untilConnected, untilTerminalHasFocus } from "#testing/terminal-tabs.ts";

test(
  "in a sandbox, a local terminal logs in over SSH with a login that is stored encrypted",
  needsRoot("to make a user"),
  async (t) => {
    const user = makeTestUser(t);
    const sshd = await startSshd(t, ["PasswordAuthentication yes"]);
    const env = { NODE_OPTIONS: `--import=${import.meta.resolve("#testing/sandboxed.preload.ts")}` };
    const first = await startProgram(t, { env });
    const page = await first.window(3);
    await page.waitForFunction(() => storeForUi.store.getState().authorized);
    await trustServer(page, sshd);
    await page.evaluate(() =>
      storeForUi.store.dispatch({ type: "OPEN_LOCAL_TERMINAL", payload: { windowId: 3 } }),
    );
    await field(page, /Port/).and(page.locator("input")).fill(` ${sshd.port} `);
    await field(page, /^User/).fill("  ");
    await field(page, /^Password/).fill(user.password);
    assert.equal(await button(page, "Confirm").isDisabled(), true);
    await enter(page, /^User/, user.name);
    await untilConnected(page);
    await untilTerminalHasFocus(page);
    assert.equal(await runOnce(page, "whoami"), user.name);
    await first.quit();
    const { userDataPath } = first;
    const stored = () => readFileSync(join(userDataPath, "device-settings.json"), "utf8");
    assert.ok(stored().includes('"localhost"') && !stored().includes(user.password));

    const program = await startProgram(t, { env, userDataPath });
    const settings = await openSettings(program, "/terminal");
    const allowed = settings.getByLabel("Allow local SSH/SFTP connections");
    await allowed.click();
    await allowed.waitFor({ state: "detached" });
    assert.equal(await settings.getByText("Local Terminal Path").count(), 0);
    await program.quit();
    assert.ok(!stored().includes('"localhost"'));
  },
);
