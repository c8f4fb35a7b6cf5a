import assert from "node:assert/strict";
import { once } from "node:events";
import { globSync, readdirSync, readFileSync, truncateSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { test } from "node:test";
import { scheduler } from "node:timers/promises";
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
      const folder = await showNewFolder(right, { sent: TEXT, stuck: TEXT, "saved late": "", open: "" });
      const item = (name: string) => changed.getByRole("listitem").filter({ hasText: name });
      const copyOf = (name: string) => globSync(join(program.userDataPath, "temp/*", name))[0]!;
      for (const name of ["saved late", "open"]) {
        await right.row(name).dblclick();
        await item(name).getByRole("button", { name: "UPLOAD" }).click();
        await changed.waitFor({ state: "detached" });
      }
      const [savedLate, open] = [copyOf("saved late"), copyOf("open")];
      for (const name of ["sent", "stuck"]) {
        await right.row(name).dblclick();
        await changed.getByText(name).waitFor();
      }
      const held = relay.holdAfter(1_000_000);
      await item("sent").getByRole("button", { name: "UPLOAD" }).click();
      await held;
      const ended = once(program.process, "exit");
      const pageClosed = page.waitForEvent("close");
      await quitByMenu();
      await pageClosed;
      assert.equal(readFileSync(join(folder, "sent"), "utf8"), TEXT);
      // By then, a process that sends nothing is killed.
      await scheduler.wait(6000);
      relay.release();
      await ended;
      assert.equal(readFileSync(join(folder, "sent"), "utf8"), `${TEXT} edited`);
      const copies = globSync("temp/*/*", { cwd: program.userDataPath });
      assert.deepEqual(copies.map((path) => basename(path)).sort(), ["stuck"]);

      // Applications have outlived the program, and save what they have open.
      writeFileSync(savedLate, "after the end");
      for (const names of [["stuck", "saved late"], ["open"]]) {
        const next = await startProgram(t, { env, userDataPath: program.userDataPath });
        const window = await next.window(3);
        const notice = window.getByRole("dialog", { name: "Changes were not sent" });
        await notice.waitFor();
        const named = (await notice.innerText()).matchAll(/^(.+) \(relayed: .*\/\1\)$/gm);
        assert.deepEqual([...named].map(([, name]) => name).sort(), names.sort());
        await notice.getByRole("button", { name: "OK" }).click();
        await notice.waitFor({ state: "detached" });
        writeFileSync(open, "in the next run");
        await next.quit();
      }
    },
  );
});
