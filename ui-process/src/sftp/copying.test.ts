import assert from "node:assert/strict";
import { chmodSync, existsSync, readdirSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { answer as answerFlow } from "#testing/connection-flow.ts";
import { readTree, writeTree } from "#testing/file-trees.ts";
import { startHostileSftpServer } from "#testing/hostile-sftp-server.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { processEnd } from "#testing/process-end.ts";
import { saveHostAt } from "#testing/saved-host.ts";
import { openSftpScreen, transferList, untilCopiesEnd } from "#testing/sftp-screen.ts";
import { childrenOf, makeTestUser } from "#testing/sshd.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { startOnSftpScreen } from "./test-screen.ts";

const LARGE_BYTES = 40_000_000;

test("a user copies files between the panels", async (t) => {
  const { page, left, right, sshd, relay, answer, showNewFolder } = await startOnSftpScreen(t);
  const rowButton = (name: string) => transferList(page).getByRole("button", { name });
  await right.choose("direct");

  await t.test(
    "a tree goes to one host, on to a second and back, and a folder comes from the desktop",
    async () => {
      const tree = {
        "tree/empty": "folder",
        "tree/nothing": "",
        "tree/run": "#!/bin/sh",
        "tree/link": "-> run",
        "tree/dangling": "-> /gone",
        "tree/a b:c\\d/line\nfeed": "awkward",
        "tree/файл": "non-Latin",
      };
      const source = await showNewFolder(left, tree);
      await showNewFolder(right);
      await left.dragTo(right, "tree");
      await untilCopiesEnd(page);
      await left.choose("relayed");
      await showNewFolder(left);
      await right.dragTo(left, "tree");
      await untilCopiesEnd(page);
      await right.choose("Local");
      const back = await showNewFolder(right);
      await left.act("tree", "Copy to target directory");
      await right.row("tree").waitFor();
      await untilCopiesEnd(page);
      assert.deepEqual(readTree(back), tree);

      const dropped = await showNewFolder(left);
      await left.dropFromDesktop(join(source, "tree"));
      await left.row("tree").waitFor();
      await untilCopiesEnd(page);
      assert.deepEqual(readTree(dropped), tree);
    },
  );

  await t.test("a file that is dropped on its own folder is never lost", async () => {
    const folder = await showNewFolder(left, { only: "precious" });
    await right.goTo(folder);
    await right.dragTo(left, "only");
    assert.equal(await page.getByText("Apply to All").count(), 0);
    await answer('"only"', "Replace");
    await answer(/^Error/, "OK");
    await right.dragTo(left, "only");
    await answer('"only"', "Stop");
    await right.dragTo(left, "only");
    await answer('"only"', "Duplicate");
    await left.row("Copy of only").waitFor();
    await untilCopiesEnd(page);
    assert.deepEqual(readTree(folder), { only: "precious", "Copy of only": "precious" });
  });

  await t.test("two copies that ask at once are both answered", async () => {
    const desktop = temporaryFolder(t);
    writeTree(desktop, { one: "new", two: "new", three: "new" });
    const folder = await showNewFolder(right, { one: "old", two: "old", three: "old" });
    const other = await showNewFolder(left, { one: "old" });
    const held = relay.holdAfter(0);
    await left.dropFromDesktop(join(desktop, "one"));
    await held;
    await right.dropFromDesktop(join(desktop, "two"), join(desktop, "three"));
    await page.getByText('An item named "two"').waitFor();
    relay.release();
    // This refresh follows the listing that leads to the other copy's question.
    writeTree(other, { later: "" });
    await page.evaluate(() => dispatchEvent(new Event("focus")));
    await left.row("later").waitFor();
    await page.getByText("Apply to All").click();
    await answer('"two"', "Replace");
    await answer('"one"', "Replace");
    await untilCopiesEnd(page);
    assert.deepEqual(
      [readTree(folder), readTree(other)],
      [
        { one: "old", two: "new", three: "new" },
        { one: "new", later: "" },
      ],
    );
  });

  await t.test(
    "clashes are answered one by one, and refused files are skipped or retried",
    needsRoot("to make a user"),
    async (t) => {
      const { name: username, password } = makeTestUser(t);
      await saveHostAt(page, "ordinary user", sshd.port, { username, password });
      await left.choose("ordinary user");
      const source = temporaryFolder(t);
      const clashing = { "a/new": "new", b: "new", c: "new", d: "new" };
      writeTree(source, { ...clashing, "locked 1": "one", "locked 2": "two", rest: "rest" });
      chmodSync(source, 0o755);
      for (const name of ["locked 1", "locked 2"]) chmodSync(join(source, name), 0o600);
      await left.goTo(source);
      const target = await showNewFolder(right, { "a/old": "old", b: "old", c: "old", d: "old" });

      await left.dragTo(right, "a", "b", "c", "d", "locked 1", "locked 2", "rest");
      await answer('"a"', "Merge");
      await page.getByText('An item named "b"').waitFor();
      assert.equal(await page.getByRole("button", { name: "Merge" }).count(), 0);
      await answer('"b"', "Replace");
      await answer('"c"', "Duplicate");
      await answer('"d"', "Skip");
      await rowButton("Upload failed").click();
      await answer(`${target}/locked 1`, "Skip");
      const arrived = {
        "a/old": "old",
        "a/new": "new",
        b: "new",
        c: "old",
        "Copy of c": "new",
        d: "old",
        rest: "rest",
      };
      assert.deepEqual(readTree(target), arrived);

      writeFileSync(join(target, "rest"), "not copied again");
      for (const name of ["locked 1", "locked 2"]) chmodSync(join(source, name), 0o644);
      await answer(`${target}/locked 2`, "Retry");
      await untilCopiesEnd(page);
      assert.deepEqual(readTree(target), { ...arrived, rest: "not copied again", "locked 2": "two" });
      await left.choose("Local");
    },
  );

  await t.test(
    "the names that a hostile server lists are shown, but write nothing outside the destination",
    async (t) => {
      const { port } = await startHostileSftpServer(t, {
        "/": [
          ["a/../../x", "file"],
          ["twice", "link", "/tmp"],
          ["twice", "file"],
        ],
      });
      await saveHostAt(page, "hostile", port, { username: "anybody", password: "anything" });
      await left.choose("hostile");
      await answerFlow(page, /can not be established/);
      await left.untilIdle();
      assert.deepEqual(await left.names(), ["a/../../x", "twice", "twice"]);
      const around = await showNewFolder(right, { target: "folder" });
      await right.goTo(join(around, "target"));
      await left.select("a/../../x");
      await page.keyboard.press("Control+a");
      await left.dragTo(right, "a/../../x");
      await rowButton("Upload failed").click();
      await answer("Error during transfer", "Skip all");
      await untilCopiesEnd(page);
      assert.deepEqual(readdirSync(around), ["target"]);
      const notices = page.getByRole("region", { name: "Notices" });
      await notices.getByText(`3 items were left out of the copy to "${around}/target".`).waitFor();
    },
  );
});

test("a copy that is discarded names the old file of which it has left only a part", async (t) => {
  // Old files can only be written in place.
  const server = "ForceCommand /usr/lib/openssh/sftp-server -P rename,posix-rename";
  const { page, left, right, relay, answer, showNewFolder } = await startOnSftpScreen(t, {}, [server]);
  await right.choose("relayed");
  await showNewFolder(left, { "index.html": "x".repeat(800_000) });
  const target = await showNewFolder(right, { "index.html": "old" });
  const halfway = relay.holdAfter(400_000);
  await left.dragTo(right, "index.html");
  await answer('"index.html"', "Replace");
  await halfway;
  await transferList(page).getByRole("button", { name: "Discard" }).click();
  relay.cut();
  const notice = `The copy to "${target}" was given up halfway. It may have left only a part of "index.html".`;
  await page.getByRole("region", { name: "Notices" }).getByText(notice).waitFor();
  assert.ok(statSync(join(target, "index.html")).size < 800_000);
});

test("a copy meets trouble halfway", async (t) => {
  const { program, page, left, right, sshd, relay, answer, showNewFolder, killServiceHosts } =
    await startOnSftpScreen(t);
  const rowButton = (name: string) => transferList(page).getByRole("button", { name });
  const source = temporaryFolder(t);
  writeTree(source, { large: "" });
  truncateSync(join(source, "large"), LARGE_BYTES);
  await left.goTo(source);
  await right.choose("relayed");
  /** Resolves to the destination folder, with the copy held up in the relay. */
  const copyHalfway = async () => {
    const target = await showNewFolder(right, { marker: "" });
    const held = relay.holdAfter(LARGE_BYTES / 4);
    await left.dragTo(right, "large");
    await held;
    return target;
  };
  const assertArrived = (target: string) => assert.equal(statSync(join(target, "large")).size, LARGE_BYTES);

  await t.test("discarding leaves no partial file", async () => {
    const target = await copyHalfway();
    // How much counts as sent by now depends on how quickly the server confirms it.
    await transferList(page)
      .getByText(/\d [KM]?B\/38\.15 MB, .+\/s/)
      .waitFor();
    await rowButton("Discard").click();
    await left.act("large", "Refresh");
    await left.untilIdle();
    relay.release();
    await untilCopiesEnd(page);
    // If the server has taken seconds to answer, the part goes after the row.
    await untilEqual(() => readdirSync(target), ["marker"]);
  });

  await t.test("what waits for a silent host can be given up", async () => {
    const target = await showNewFolder(right, { marker: "" });
    const held = relay.holdAfter(0);
    await right.act("marker", "Refresh");
    await held;
    // The panel could be on its way to another folder.
    await left.row("large").click({ button: "right" });
    await page.getByRole("menuitem", { name: "Copy to target directory", disabled: true }).waitFor();
    await page.keyboard.press("Escape");
    await right.button("Stop").click();
    await right.untilIdle();
    await left.dragTo(right, "large");
    await transferList(page).getByText("Preparing…").waitFor();
    await rowButton("Discard").click();
    await untilCopiesEnd(page);
    relay.release();
    assert.deepEqual(readdirSync(target), ["marker"]);
  });

  await t.test("a copy that had not begun when the connection was lost is named", async () => {
    const target = await showNewFolder(right);
    const held = relay.holdAfter(0);
    await left.dragTo(right, "large");
    await held;
    relay.cut();
    await answer("Connection error", "Reconnect");
    await right.untilIdle();
    await page.getByText(`A copy to "${target}" has not begun, because the connection was lost.`).waitFor();
  });

  await t.test(
    "after a lost connection the panel comes back in its folder, and a retry finishes the copy",
    async () => {
      const target = await copyHalfway();
      relay.cut();
      await answer("Connection error", "Dismiss");
      await right.act("marker", "Refresh");
      await answer("Connection error", "Dismiss");
      await rowButton("Retry").click();
      await answer("Connection error", "Reconnect");
      await right.untilIdle();
      await right.row("marker").waitFor();
      await rowButton("Retry").click();
      await untilCopiesEnd(page);
      assertArrived(target);

      const next = await copyHalfway();
      relay.cut();
      await answer("Connection error", "Dismiss");
      await right.choose("relayed");
      await right.untilIdle();
      await rowButton("Retry").click();
      await untilCopiesEnd(page);
      assertArrived(next);
    },
  );

  await t.test("a dead service host fails the row, and both panels come back in their folders", async () => {
    const target = await copyHalfway();
    killServiceHosts();
    await rowButton("Upload failed").click();
    await answer(`${target}/large`, "Cancel transfer");
    await untilCopiesEnd(page);
    relay.cut();
    await answer("Connection error", "Reconnect");
    await right.untilIdle();
    assert.ok(!existsSync(join(target, "large")));
    await left.dragTo(right, "large");
    await untilCopiesEnd(page);
    assertArrived(target);
  });

  await t.test(
    "the copy outlasts its panel's host and a hidden screen, and then its connection closes",
    async () => {
      const target = await copyHalfway();
      const logins = childrenOf(sshd.pid);
      await right.choose("direct");
      await right.untilIdle();
      await page.keyboard.press("Control+1");
      await page.locator("[inert] > #two-panel-mode").waitFor({ state: "attached" });
      relay.release();
      await Promise.all(logins.map(processEnd));
      assertArrived(target);
      await openSftpScreen(page);
      await untilCopiesEnd(page);
    },
  );

  await t.test("a copy that has lost both its panel and its connection is to be started again", async () => {
    await right.choose("relayed");
    const target = await copyHalfway();
    await right.choose("direct");
    await right.untilIdle();
    relay.cut();
    await rowButton("Retry").click();
    await page.getByText("Start the copy again.").waitFor();
    await rowButton("Discard").click();
    await untilCopiesEnd(page);
    assert.ok(!existsSync(join(target, "large")));
  });

  await t.test("closing the window ends its copies and connections, and leaves no partial file", async () => {
    // Far too large to be finished before the service host learns that its window is gone.
    truncateSync(join(source, "large"), 100 * LARGE_BYTES);
    await page.keyboard.press("Control+Shift+N");
    await program.window(4);
    await page.bringToFront();
    await right.choose("relayed");
    const target = await copyHalfway();
    const logins = childrenOf(sshd.pid);
    await page.close();
    relay.release();
    await Promise.all(logins.map(processEnd));
    assert.deepEqual(readdirSync(target), ["marker"]);
  });
});
