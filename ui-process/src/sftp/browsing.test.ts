import assert from "node:assert/strict";
import { chmodSync, existsSync, renameSync, rmSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import { test } from "node:test";
import { scheduler } from "node:timers/promises";
import { Host, type HostFields } from "#shared/records/host.ts";
import { answer as answerFlow, connectionFlow, saveRecord } from "#testing/connection-flow.ts";
import { readTree, writeTree } from "#testing/file-trees.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { startOnSftpScreen } from "./test-screen.ts";

test("a user browses and changes files in a panel", async (t) => {
  const { page, left, right, direct, relay, answer, showNewFolder } = await startOnSftpScreen(t);
  const press = async (...keys: string[]) => {
    for (const key of keys) {
      await page.keyboard.press(key);
      await right.untilIdle();
    }
  };
  const selected = () =>
    right.grid.getByRole("row", { selected: true }).evaluateAll((rows) => rows.map((row) => row.ariaLabel));
  const untilFirstRowIs = (name: string) => right.row(name).and(page.locator("[data-index='1']")).waitFor();
  const toggleHidden = async () => {
    await right.button("Actions").click();
    await page.getByRole("menuitemcheckbox", { name: "Show Hidden Files" }).click();
  };

  await t.test('"with SFTP" in a host\'s menu connects the right panel', async () => {
    await page.keyboard.press("Control+1");
    await page.getByText("direct", { exact: true }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Connect", exact: true }).hover();
    await page.getByRole("menuitem", { name: "with SFTP", exact: true }).click();
    await right.button("direct").click({ trial: true });
  });

  await t.test("the keyboard, links, the path and the history lead through folders", async () => {
    const folder = await showNewFolder(right, {
      "docs/deep/inner": "",
      "docs/shortcut": "",
      file10: "",
      file9: "",
      shortcut: "-> docs",
    });
    assert.deepEqual(await right.names(), ["..", "docs", "file9", "file10", "shortcut"]);
    await press("f", "Shift+ArrowDown");
    assert.deepEqual(await selected(), ["file9", "file10"]);
    await press("Control+a");
    assert.deepEqual(await selected(), ["docs", "file9", "file10", "shortcut"]);
    await press("End", "Enter");
    // Delete would otherwise hit a file of the same name.
    assert.deepEqual([await right.names(), await selected()], [["..", "deep", "shortcut"], []]);
    await right.row("deep").dblclick();
    await right.row("inner").waitFor();
    await press("Backspace");
    await right.button("Back").click();
    await right.row("inner").waitFor();
    await right.button("Forward").click();
    await right.row("deep").waitFor();
    await right.button(basename(folder)).click();
    await right.row("file9").waitFor();

    await right.button("path").press("Enter");
    await page.keyboard.type("/no/such/folder\n");
    await answer('"/no/such/folder"', "OK");
    assert.equal(await right.row("shortcut").count(), 1);
  });

  await t.test("the filter, the order and hidden files decide what is listed", async () => {
    const folder = await showNewFolder(right, {
      "a-Note": "123",
      "b-note": "1",
      c: "12",
      ".note": "",
      "notes/x": "",
    });
    await right.button("Size").click();
    await right.row("b-note").and(page.locator("[data-index='2']")).waitFor();
    assert.deepEqual(await right.names(), ["..", "notes", "b-note", "c", "a-Note"]);
    await right.button("Size").click();
    await right.row("a-Note").and(page.locator("[data-index='2']")).waitFor();
    await right.button("Name").click();
    await right.root.getByPlaceholder("Filter").fill("NOTE");
    await toggleHidden();
    await right.row(".note").waitFor();
    assert.deepEqual(await right.names(), ["..", "notes", ".note", "a-Note", "b-note"]);
    await toggleHidden();

    // Coming back from another program refreshes, and keeps both the filter and the selection.
    await right.select("b-note");
    writeTree(folder, { "new note": "" });
    await page.evaluate(() => dispatchEvent(new Event("focus")));
    await right.row("new note").waitFor();
    assert.deepEqual([await selected(), await right.row("c").count()], [["b-note"], 0]);
    await right.row("notes").dblclick();
    await untilFirstRowIs("x");
  });

  for (const [where, panel, place] of [
    ["on a host", right, "direct"],
    ["on the local disk", left, "Local"],
  ] as const) {
    await t.test(`entries are renamed, made, protected and deleted ${where}`, async () => {
      const outside = temporaryFolder(t);
      writeTree(outside, { kept: "whole" });
      const folder = await showNewFolder(panel, {
        old: "text",
        ".hidden": "secret",
        "tree/link": `-> ${outside}`,
        junk: "",
        alias: "-> .hidden",
      });
      chmodSync(join(folder, ".hidden"), 0o600);
      const dialog = page.getByRole("dialog");

      await panel.act("old", "Rename");
      // What is typed replaces the name.
      await dialog.getByRole("textbox").and(page.locator(":focus")).pressSequentially(".hidden");
      await dialog.getByText("Name is already used").waitFor();
      for (const [name, refusal] of [
        [".hidden", "Name is already used"],
        ["", "Required"],
        ["../out", 'cannot contain "/"'],
      ]) {
        await dialog.getByRole("textbox").fill(name!);
        await dialog.getByText(refusal!).waitFor();
        assert.ok(await dialog.getByRole("button", { name: "Confirm" }).isDisabled());
      }
      await dialog.getByRole("textbox").fill("new");
      await page.keyboard.press("Enter");

      await panel.row("new").getByText("-rw-r--r--").waitFor();
      // A permission that has been taken away since the folder was listed does not come back.
      chmodSync(join(folder, "new"), 0o640);
      await panel.act("new", "Edit Permissions");
      await dialog.getByRole("switch", { name: "Others Write" }).click();
      await answer("Edit permissions", "Save");
      await panel.row("new").getByText("-rw-r---w-").waitFor();
      assert.equal(statSync(join(folder, "new")).mode, 0o100642);
      // What a link leads to is not opened to everybody by a look at the link's own permissions.
      await panel.act("alias", "Edit Permissions");
      await dialog.getByRole("switch", { name: "Groups Read" }).click();
      await answer("Edit permissions", "Save");
      await panel.untilIdle();
      assert.equal(statSync(join(folder, "alias")).mode, 0o100640);

      await panel.act("new", "New Folder");
      await dialog.getByRole("textbox").fill("made");
      await page.keyboard.press("Enter");
      await panel.row("made").waitFor();
      await panel.act("made", "Rename");
      await dialog.getByRole("textbox").fill("kept");
      // The table gets the repetitions of a key that is held a little too long, and opens nothing by them.
      await page.keyboard.down("Enter");
      await panel.row("kept").waitFor();
      await panel.untilIdle();
      await panel.grid.and(page.locator(":focus")).waitFor();
      await page.keyboard.down("Enter");
      await page.keyboard.up("Enter");

      await panel.select("tree", "junk", "alias");
      await page.keyboard.press("Delete");
      await answer("Delete 1 folder and 2 files", "Delete");
      await panel.row("tree").waitFor({ state: "detached" });
      await panel.untilIdle();
      // The keyboard goes on where the deleted rows were.
      await page.keyboard.press("ArrowDown");
      await panel.grid.getByRole("row", { name: "new", selected: true }).waitFor();

      await panel.act("new", "Delete");

      await dialog.filter({ hasText: `new will be deleted from ${place}.` }).waitFor();
      renameSync(join(folder, "new"), join(folder, "elsewhere"));
      writeTree(folder, { "new/file": "precious" });
      await answer("Delete 1 file", "Delete");
      await answer("This has become a folder", "OK");
      assert.deepEqual(readTree(join(folder, "new")), { file: "precious" });
      rmSync(join(folder, "new"), { recursive: true });
      renameSync(join(folder, "elsewhere"), join(folder, "new"));
      assert.deepEqual(readTree(folder), { new: "642: text", ".hidden": "640: secret", kept: "folder" });
      assert.deepEqual(readTree(outside), { kept: "whole" });
    });
  }

  await t.test("a panel stays in its folder until the permissions of a link are shown", async () => {
    await right.choose("relayed");
    await showNewFolder(right, { "folder/link": "", link: "-> folder" });
    relay.unplug();
    await right.act("link", "Edit Permissions");
    await right.root.locator("[role=grid][aria-busy=true]").waitFor();
    await right.button("Stop").click();
    await right.untilIdle();
  });

  await t.test(
    "a deletion is finished though its panel has gone to another host, or said to fail",
    async () => {
      const leaveHalfway = async () => {
        await right.choose("relayed");
        const files = Object.fromEntries(Array.from({ length: 200 }, (_, number) => [`many/${number}`, ""]));
        const folder = await showNewFolder(right, files);
        await right.row("many").click();
        await page.keyboard.press("Delete");
        const halfway = relay.holdAfter(20_000);
        await answer("Delete 1 folder", "Delete");
        await halfway;
        assert.ok(existsSync(join(folder, "many")));
        await right.choose("direct");
        await right.untilIdle();
        return folder;
      };
      const folder = await leaveHalfway();
      relay.release();
      while (existsSync(join(folder, "many"))) await scheduler.wait(20);

      await leaveHalfway();
      relay.cut();
      await page.getByText('A change of files on "relayed" has failed. Connection lost').waitFor();
    },
  );

  await t.test("a panel connects through a jump host, and asks about an unknown host key", async (t) => {
    const { sshd, saveHost } = await startServerWithKey(t, page);
    const { username, ssh_key } = (await saveHost("unchained")).ssh_config!.identity!;
    const ssh_config = {
      port: sshd.port,
      identity: { username, ssh_key },
      host_chain: { hosts_chain: [direct] },
    };
    const host = new Host({ label: "behind", address: "127.0.0.1", ssh_config } as never);
    await saveRecord<HostFields>(page, "SAVE_HOST", { host });
    await right.root.locator("header button").first().click();
    const chooser = right.root.getByRole("region", { name: "Select Host" });
    await chooser.getByRole("listbox").press("Escape");
    await chooser.waitFor({ state: "detached" });
    await right.root.locator("header button:focus").waitFor();
    await right.choose("behind", { byKeyboard: true });
    await connectionFlow(page)
      .getByText(/can not be established/)
      .waitFor();
    await connectionFlow(page).getByRole("button", { name: "Show logs" }).click();
    await connectionFlow(page).getByRole("button", { name: "Edit host" }).waitFor();
    await connectionFlow(page).getByRole("button", { name: "Hide logs" }).click();
    await connectionFlow(page).focus();
    await answerFlow(page, /can not be established/);
    await right.untilIdle();
    await right.button("Actions").click();
    await page.getByRole("menuitem", { name: "Close" }).click();
    await right.button("Select host").waitFor();
    await sshd.logs((line) => /^(Disconnected from|Connection closed by)/.test(line));
  });

  await t.test("a server without SFTP says so", async (t) => {
    const folder = temporaryFolder(t);
    writeTree(folder, { refuse: "#!/bin/sh\nexit 1\n" });
    chmodSync(folder, 0o755);
    const { sshd, saveHost } = await startServerWithKey(t, page, [`ForceCommand ${folder}/refuse`]);
    await trustServer(page, sshd);
    await saveHost("shell only");
    await right.choose("shell only");
    await connectionFlow(page).getByText("SFTP Subsystem is not available").first().waitFor();
    await page.keyboard.press("Escape");
    await right.button("Select host").click();
  });
});
