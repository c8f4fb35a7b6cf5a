import assert from "node:assert/strict";
import { once } from "node:events";
import {
  existsSync,
  globSync,
  readdirSync,
  readFileSync,
  renameSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { test } from "node:test";
import { scheduler } from "node:timers/promises";
import { temporaryName } from "#shared/temporary-name.ts";
import { writeTree } from "#testing/file-trees.ts";
import { startProgram } from "#testing/program.ts";
import { installEditor, startOnSftpScreen } from "./test-screen.ts";

const TEXT = "x".repeat(8_000_000);

test("the program closes while files are on their way", async (t) => {
  const { env } = installEditor(t);
  const { program, page, left, right, relay, answer, showNewFolder } = await startOnSftpScreen(t, { env });
  const quitByMenu = async () => {
    await page.getByRole("button", { name: "Menu", exact: true }).click();
    await page.getByRole("menuitem", { name: "Quit" }).click();
  };
  const changed = right.root.getByRole("list", { name: "Changed files" });
  await right.choose("relayed");

  await t.test("a running copy makes it ask first, also when the system closes the window", async () => {
    const source = await showNewFolder(left, { large: "" });
    truncateSync(join(source, "large"), 200_000_000);
    const target = await showNewFolder(right);
    const held = relay.holdAfter(1_000_000);
    await left.dragTo(right, "large");
    await held;
    await quitByMenu();
    await page.waitForTimeout(2500);
    await answer("A copy is still running.", "Cancel");
    const asked = new Promise<string>((resolve) =>
      page.once("dialog", async (dialog) => {
        resolve(dialog.type());
        await dialog.dismiss();
      }),
    );
    await page.close({ runBeforeUnload: true });
    assert.equal(await asked, "beforeunload");
    relay.release();
    await right.row("large").waitFor();
    assert.deepEqual(readdirSync(target), ["large"]);
    await page.locator("[aria-label=Transfers]").waitFor({ state: "detached" });
  });

  await t.test("a deletion that is not finished makes it ask, too, wherever its panel is now", async () => {
    const files = Object.fromEntries(Array.from({ length: 200 }, (_, number) => [`many/${number}`, ""]));
    await showNewFolder(right, files);
    await right.row("many").click();
    await page.keyboard.press("Delete");
    const halfway = relay.holdAfter(20_000);
    await answer("Delete 1 folder", "Delete");
    await halfway;
    await right.choose("direct");
    await right.untilIdle();
    await quitByMenu();
    await answer("Files are still being changed or deleted.", "Cancel");
    relay.release();
    await right.choose("relayed");
    await right.untilIdle();
  });

  await t.test(
    "an edited file still reaches its host, and one that cannot is named at the next start",
    async () => {
      const folder = await showNewFolder(right, {
        sent: TEXT,
        stuck: TEXT,
        reopened: "",
        open: "",
        closed: "",
      });
      const item = (name: string) => changed.getByRole("listitem").filter({ hasText: name });
      const copyOf = (name: string) => globSync(join(program.userDataPath, "temp/*", name))[0]!;
      for (const name of ["reopened", "open", "closed"]) {
        await right.row(name).dblclick();
        await item(name).getByRole("button", { name: "UPLOAD" }).click();
        await changed.waitFor({ state: "detached" });
      }
      const [reopened, open, closed] = ["reopened", "open", "closed"].map(copyOf);
      for (const name of ["sent", "stuck"]) {
        await right.row(name).dblclick();
        await changed.getByText(name).waitFor();
      }
      const held = relay.holdAfter(1_000_000);
      await item("sent").getByRole("button", { name: "UPLOAD" }).click();
      await held;
      // As a crash leaves a file that is being fetched.
      const opened = join(program.userDataPath, "temp");
      const [copy] = globSync(join(opened, "*/sent"));
      writeTree(dirname(copy!), { "sent.odt": "in another format", ".~lock.sent#": "" });
      writeTree(opened, { [`opened-cut/${temporaryName()}`]: "a part" });
      const ended = once(program.process, "exit");
      const pageClosed = page.waitForEvent("close");
      await quitByMenu();
      await pageClosed;
      assert.equal(readFileSync(join(folder, "sent"), "utf8"), TEXT);
      // By then, a process that sends nothing is killed.
      await scheduler.wait(4000);
      relay.release();
      await ended;
      assert.equal(readFileSync(join(folder, "sent"), "utf8"), `${TEXT} edited`);
      const copies = globSync("temp/*/*", { cwd: program.userDataPath });
      assert.deepEqual(copies.map((path) => basename(path)).sort(), ["sent.odt", "stuck"]);
      assert.ok(!existsSync(join(opened, "opened-cut")));

      // Applications have outlived the program, and save what they have open.
      writeFileSync(reopened!, "after the end");
      for (const isFirst of [true, false]) {
        const next = await startProgram(t, { env, userDataPath: program.userDataPath });
        const window = await next.window(3);
        const notice = window.getByRole("dialog", { name: "Changes were not sent" });
        const names = isFirst ? ["stuck", "reopened"] : ["sent", "open"];
        for (const name of names)
          await notice.getByText(new RegExp(`^${name} \\(relayed: .*/${name}\\)$`, "m")).waitFor();
        const beside = notice.getByText("sent.odt (saved beside sent of relayed)");
        assert.equal(await beside.count(), isFirst ? 1 : 0);
        assert.equal(await notice.getByText(isFirst ? "sent (" : "stuck (").count(), 0);
        await notice.getByRole("button", { name: "OK" }).click();
        await notice.waitFor({ state: "detached" });
        if (isFirst) {
          const hasOrigin = (path?: string) => existsSync(`${dirname(path!)}.json`);
          assert.deepEqual([reopened, open, closed].map(hasOrigin), [true, false, false]);
          for (const [name, path] of Object.entries({ sent: copy, open })) {
            writeFileSync(`${path}.new`, "late");
            renameSync(`${path}.new`, path!);
            await window.getByText(`"${name}" has been saved, but`).waitFor();
          }
        }
        await next.quit();
      }
    },
  );
});
