import assert from "node:assert/strict";
import { appendFileSync, chmodSync, existsSync, globSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { scheduler } from "node:timers/promises";
import type { LogoutFailure } from "#shared/actions/account.ts";
import { openSettingsWindow } from "#shared/state/navigation.ts";
import { saveFileTypeAppAssociation } from "#shared/state/sftp.ts";
import { readTree } from "#testing/file-trees.ts";
import { requestInPage } from "#testing/request-in-page.ts";
import { openSftpScreen } from "#testing/sftp-screen.ts";
import { installEditor, startOnSftpScreen } from "./test-screen.ts";

async function until(holds: () => boolean): Promise<void> {
  while (!holds()) await scheduler.wait(20);
}

test("the only whole copy of a file that an upload has cut short is not discarded without a question", async (t) => {
  const { env } = installEditor(t);
  const { right, relay, answer, showNewFolder } = await startOnSftpScreen(t, { env });
  await right.choose("relayed");
  const text = "x".repeat(800_000);
  const folder = await showNewFolder(right, { text });
  await right.row("text").dblclick();
  await right.button("UPLOAD").waitFor();
  const halfway = relay.holdAfter(400_000);
  await right.button("UPLOAD").click();
  await halfway;
  relay.cut();
  await answer("Connection error", "Dismiss");
  await right.root.getByText("The file there is cut short.").waitFor();
  // Without a connection it fails at once.
  await right.button("Retry").click();
  await answer("Connection error", "Dismiss");
  assert.ok(readFileSync(join(folder, "text")).length < text.length);
  await right.button("Discard").click();
  await answer("The upload has failed", "Discard 1 file");

  writeFileSync(join(folder, "text"), text);
  await right.choose("relayed");
  await right.goTo(folder);
  await right.row("text").dblclick();
  await right.button("UPLOAD").waitFor();
  const halfwayAgain = relay.holdAfter(400_000);
  await right.button("UPLOAD").click();
  await halfwayAgain;
  await right.button("Discard").click();
  relay.cut();
  await answer("The upload has failed", "Discard 1 file");
});

test("an upload into the host's very file is finished after a log-out, and delays a change of hosts without losing later edits", async (t) => {
  const { env } = installEditor(t);
  const { program, page, right, relay, answer, showNewFolder } = await startOnSftpScreen(t, { env });
  await right.choose("relayed");
  const text = "x".repeat(800_000);
  const folder = await showNewFolder(right, { text, other: "" });
  const uploadHalfway = async () => {
    await right.row("text").dblclick();
    await right.button("UPLOAD").waitFor();
    const halfway = relay.holdAfter(400_000);
    await right.button("UPLOAD").click();
    await halfway;
  };
  const untilSent = (expected: string) =>
    until(() => readFileSync(join(folder, "text"), "utf8") === expected);

  await right.row("other").dblclick();
  await right.button("UPLOAD").click();
  await right.button("UPLOAD").waitFor({ state: "detached" });
  await uploadHalfway();
  await right.button("relayed").click();
  await answer("File editing is in progress", "Discard 1 file");
  const [other] = globSync(join(program.userDataPath, "temp/*/other"));
  appendFileSync(other!, " later");
  await right.button("UPLOAD").waitFor();
  relay.release();
  await answer("File editing is in progress", "Close");
  await untilSent(`${text} edited`);
  await right.button("UPLOAD").click();
  await until(() => readFileSync(join(folder, "other"), "utf8") === " edited later");

  await uploadHalfway();
  await requestInPage(page, "LOGOUT", { discardsUnsent: true });
  await until(() => globSync("temp/*", { cwd: program.userDataPath }).length === 0);
  relay.release();
  await untilSent(`${text} edited edited`);
});

test("a user edits remote files in local applications", async (t) => {
  const { env, editorPath } = installEditor(t);
  const { program, page, left, right, relay, answer, showNewFolder, killServiceHosts } =
    await startOnSftpScreen(t, { env });
  const dispatch = (action: object) =>
    page.evaluate((action) => void storeForUi.store.dispatch(action as never), action);
  const changed = right.root.getByRole("list", { name: "Changed files" });
  const untilNothingIsChanged = () =>
    right.root.locator("[aria-label='Changed files']").waitFor({ state: "detached" });
  const copiesOf = (name: string) => globSync(join(program.userDataPath, "temp/*", name));
  const openAndSave = async (name: string) => {
    await right.row(name).dblclick();
    await changed.getByText(name).waitFor();
    return copiesOf(name)[0]!;
  };
  const chooseApplication = async (name: string) => {
    const chooser = page.getByRole("dialog", { name: "Choose an application" });
    await chooser.getByRole("option").first().click();
    const option = chooser.getByRole("option", { selected: true }).getByText(name, { exact: true });
    while ((await option.count()) === 0) await page.keyboard.press(name[0]!);
    await page.keyboard.press("Enter");
  };
  await right.choose("relayed");

  await t.test(
    "every save is offered, and goes into the file that was opened, wherever the panel is now",
    async () => {
      const folder = await showNewFolder(right, { "$(a) b.txt": "text" });
      const remote = join(folder, "$(a) b.txt");
      chmodSync(remote, 0o640);
      const copy = await openAndSave("$(a) b.txt");
      const elsewhere = await showNewFolder(right);
      await right.button("UPLOAD").click();
      await untilNothingIsChanged();
      assert.equal(readFileSync(remote, "utf8"), "text edited");

      appendFileSync(copy, " twice");
      await right.button("UPLOAD").click();
      await untilNothingIsChanged();
      assert.deepEqual(
        [readTree(folder), readTree(elsewhere)],
        [{ "$(a) b.txt": "640: text edited twice" }, {}],
      );
    },
  );

  await t.test("what an upload has changed is shown also where a link has led to its folder", async () => {
    const folder = await showNewFolder(right, { "real/text": "1", link: "-> real" });
    await right.goTo(join(folder, "link"));
    await right.row("text").getByText("1 B", { exact: true }).waitFor();
    await openAndSave("text");
    await right.button("UPLOAD").click();
    await right.row("text").getByText("8 B", { exact: true }).waitFor();
  });

  await t.test("several edited files are uploaded or discarded together", async () => {
    const folder = await showNewFolder(right, { one: "1", two: "2" });
    const copies = [await openAndSave("one"), await openAndSave("two")];
    await right.root.getByText("2 opened files were changed").waitFor();
    await right.button("UPLOAD ALL").click();
    await untilNothingIsChanged();
    for (const copy of copies) appendFileSync(copy, " in vain");
    await right.button("DISCARD ALL").click();
    await until(() => !copies.some(existsSync));
    assert.deepEqual(readTree(folder), { one: "1 edited", two: "2 edited" });
  });

  await t.test("an upload that is cut off or discarded leaves the host's file as it was", async () => {
    const text = "x".repeat(8_000_000);
    const folder = await showNewFolder(right, { long: text });
    const uploadHalfway = async () => {
      const held = relay.holdAfter(1_000_000);
      await right.button("UPLOAD").click();
      await held;
    };
    const copy = await openAndSave("long");
    await uploadHalfway();
    relay.cut();
    await answer("Connection error", "Reconnect");
    await right.untilIdle();
    assert.equal(readFileSync(join(folder, "long"), "utf8"), text);
    await right.button("Retry").click();
    await untilNothingIsChanged();
    assert.equal(readFileSync(join(folder, "long"), "utf8"), `${text} edited`);

    appendFileSync(copy, "!");
    await uploadHalfway();
    // The server stays silent all the while.
    await right.button("Discard").click();
    await until(() => !existsSync(copy));
    await untilNothingIsChanged();
    relay.release();
    assert.equal(readFileSync(join(folder, "long"), "utf8"), `${text} edited`);
  });

  await t.test("of two copies of one file, the second is not sent while the first one is", async () => {
    const folder = await showNewFolder(right, { twice: "x".repeat(500_000) });
    const rows = changed.getByRole("listitem");
    for (const count of [1, 2]) {
      await right.row("twice").dblclick();
      await rows.nth(count - 1).waitFor();
    }
    const held = relay.holdAfter(100_000);
    await right.button("UPLOAD ALL").click();
    await held;
    await answer('Another copy of "twice" is being uploaded.', "OK");
    relay.release();
    await rows.nth(1).waitFor({ state: "detached" });
    assert.match(readFileSync(join(folder, "twice"), "utf8"), /^x{500000} edited$/);
    await right.button("Discard").click();
    await untilNothingIsChanged();
  });

  await t.test("an upload asks before it undoes what somebody else has changed", async () => {
    const folder = await showNewFolder(right, { shared: "text" });
    await openAndSave("shared");
    writeFileSync(join(folder, "shared"), "from a colleague");
    await right.button("UPLOAD").click();
    await answer("The file has changed on the host", "Cancel");
    assert.equal(readFileSync(join(folder, "shared"), "utf8"), "from a colleague");
    await right.button("UPLOAD").click();
    await answer("The file has changed on the host", "Replace");
    await untilNothingIsChanged();
    assert.equal(readFileSync(join(folder, "shared"), "utf8"), "text edited");
  });

  await t.test("edited files of the same name are told apart, also in questions", async () => {
    const folder = await showNewFolder(right, { "a/same": "a", "b/same": "b" });
    for (const name of ["a", "b"]) {
      await right.goTo(join(folder, name));
      await openAndSave("same");
    }
    for (const [name, choice] of [
      ["a", "Cancel"],
      ["b", "Replace"],
    ] as const) {
      const path = join(folder, name, "same");
      writeFileSync(path, "from a colleague");
      const row = changed.getByRole("listitem").filter({ hasText: `, ${dirname(path)}` });
      await row.getByRole("button", { name: "UPLOAD" }).click();
      await answer(`same (relayed: ${path})`, choice);
    }
    await changed.getByRole("listitem").nth(1).waitFor({ state: "detached" });
    await right.button("Discard").click();
    await untilNothingIsChanged();
    assert.deepEqual(readTree(folder), { "a/same": "from a colleague", "b/same": "b edited" });
  });

  await t.test("edits survive the death of the service host", async () => {
    const folder = await showNewFolder(right, { kept: "text" });
    const copy = await openAndSave("kept");
    killServiceHosts();
    await answer("Connection error", "Dismiss");
    // Only another host than the lost one would cost the edit.
    await right.button("relayed").click();
    const chooser = right.root.getByRole("region", { name: "Select Host" });
    await chooser.getByText("direct", { exact: true }).dblclick();
    await page.getByText("There is currently 1 file being edited on relayed.").waitFor();
    await page.keyboard.press("Escape");
    await chooser.getByText("relayed", { exact: true }).dblclick();
    await right.untilIdle();
    await right.button("UPLOAD").click();
    await untilNothingIsChanged();
    appendFileSync(copy, " twice");
    await right.button("UPLOAD").click();
    await untilNothingIsChanged();
    assert.deepEqual(readTree(folder), { kept: "text edited twice" });
  });

  await t.test("leaving a host asks about unsent edits, and names what is saved later", async () => {
    await showNewFolder(right, { unsent: "", "still open": "" });
    const open = await openAndSave("still open");
    await right.button("UPLOAD").click();
    await untilNothingIsChanged();
    const copy = await openAndSave("unsent");
    await right.button("relayed").click();
    await page.getByText("There is currently 1 file being edited on relayed.").waitFor();
    await page.keyboard.press("Escape");
    assert.ok(existsSync(copy));
    await right.button("relayed").click();
    await answer("File editing is in progress", "Discard 1 file");
    await right.root.getByText("direct", { exact: true }).dblclick();
    await until(() => !existsSync(copy));
    await right.root.getByRole("button", { name: "direct" }).waitFor();
    const notice = page.getByRole("region", { name: "Notices" }).getByText("Changes were not sent");
    assert.equal(await notice.count(), 0);
    appendFileSync(open, " late");
    await notice.waitFor();
    assert.equal(readFileSync(open, "utf8"), " edited late");
  });

  await t.test("a chosen application is remembered, and the settings change and forget it", async () => {
    await showNewFolder(right, { "site.CONF": "" });
    await right.act("site.CONF", "Open with...");
    await chooseApplication("touch");
    // The offer outlasts this click only if it does not cover the button.
    await right.button("Discard").click();
    await untilNothingIsChanged();
    await page.getByRole("region", { name: "Notices" }).getByRole("button", { name: "Always" }).click();

    await dispatch(openSettingsWindow("/sftp"));
    const settings = await program.window(2);
    const field = settings.getByRole("textbox", { name: "Application for .conf" });
    assert.equal(await field.inputValue(), "/usr/bin/touch");
    await field.fill("/no/such/editor");
    await field.blur();
    await page.waitForFunction(
      () => storeForUi.store.getState().sftp.fileTypeAppAssociations[0]?.appPath === "/no/such/editor",
    );

    await page.bringToFront();
    const notFound = right.root.getByText("editor not found");
    await right.row("site.CONF").dblclick();
    await notFound.waitFor();
    await right.button("Open default").click();
    await right.button("Discard").click();
    await right.row("site.CONF").dblclick();
    await right.button("Choose App").click();
    await chooseApplication("touch");
    await right.button("Discard").click();
    await notFound.waitFor({ state: "detached" });

    await field.and(settings.locator("[value='/usr/bin/touch']")).waitFor();
    await settings.getByRole("button", { name: "Forget the application for .conf" }).click();
    await settings.getByText("No file type associations yet").waitFor();
    await settings.close();
  });

  await t.test("a local file is opened where it is", async () => {
    await dispatch(saveFileTypeAppAssociation({ type: "md", appPath: editorPath }));
    const folder = await showNewFolder(left, { "a;b.md": "text" });
    await left.row("a;b.md").dblclick();
    await until(() => readFileSync(join(folder, "a;b.md"), "utf8") === "text edited");
  });

  await t.test("a log-out names unsent edits, and only empties the panel once it removes them", async () => {
    await showNewFolder(right, { table: "", unsent: "" });
    const table = await openAndSave("table");
    await right.button("UPLOAD").click();
    await untilNothingIsChanged();
    writeFileSync(`${table}.odt`, "in another format");
    const copy = await openAndSave("unsent");
    await requestInPage(page, "EMAIL_SIGN_UP", { email: "ada@example.com", password: "a long password" });
    const outcome = await requestInPage(page, "LOGOUT");
    assert.ok("failure" in outcome);
    const [unsent] = (outcome.failure as LogoutFailure).unsent!;
    // With the one that was saved after its panel had left the host, and the one that was saved beside.
    const place = join(program.userDataPath, "temp");
    assert.deepEqual([unsent?.count, unsent?.plural], [3, `edited files of hosts in "${place}"`]);
    await openSftpScreen(page);
    await right.button("UPLOAD").click();
    await untilNothingIsChanged();

    appendFileSync(copy, " in vain");
    await changed.waitFor();
    await requestInPage(page, "LOGOUT", { discardsUnsent: true });
    await until(() => !existsSync(copy));
    await right.root.getByText("Select host").waitFor({ state: "attached" });
    await left.root.locator("[role=grid]").waitFor({ state: "attached" });
  });
});
