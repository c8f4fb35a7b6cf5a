import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { Page } from "playwright-core";
import { Group, type GroupFields } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { saveRecord } from "#testing/connection-flow.ts";
import {
  backgroundPid,
  expectAction,
  field,
  holdAutosave,
  panel,
  storedHosts,
  untilSaved,
} from "#testing/forms.ts";
import { slidForm } from "#testing/host-forms.ts";
import { card, grid, selectedLabels } from "#testing/lists.ts";
import { startProgram } from "#testing/program.ts";
import { pressInTopWindow } from "#testing/real-keys.ts";
import { requestInPage } from "#testing/request-in-page.ts";

async function start(t: TestContext, userDataPath?: string) {
  const program = await startProgram(t, { userDataPath });
  const page = await program.window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  return { program, page };
}

const addHost = (page: Page, label: string) =>
  saveRecord(page, "SAVE_HOST", { host: new Host({ label, address: `${label}.example`, ssh_config: {} }) });
const storedHost = async (page: Page, address: string) =>
  (await storedHosts(page)).find((host) => host.address === address);

async function edit(page: Page, label: string) {
  await card(page, label).hover();
  await card(page, label).getByRole("button", { name: "Edit" }).click();
  await panel(page).locator(`input[value="${label}"]`).waitFor();
}

async function close(page: Page) {
  await panel(page).getByRole("button", { name: "close-form" }).click();
  await panel(page).waitFor({ state: "detached" });
}

test("a new host is stored once however its first answer is delayed, and typing outlasts quitting", async (t) => {
  const { program, page } = await start(t);
  await page.getByRole("button", { name: "New host" }).click();
  const background = backgroundPid(program);
  const firstSave = await expectAction(page, "SAVE_HOST/request");
  process.kill(background, "SIGSTOP");
  try {
    await field(page, "IP or Hostname").pressSequentially("first");
    await card(page, "first").waitFor();
    await firstSave.seen();
    await field(page, "IP or Hostname").pressSequentially(".example");
    await panel(page).getByLabel("SSH port").fill("2222");
  } finally {
    process.kill(background, "SIGCONT");
  }
  await untilSaved(page);
  const { hosts, sshConfigs } = await page.evaluate(() => storeForUi.store.getState().entities);
  assert.deepEqual(
    hosts.map(({ address }) => address),
    ["first.example"],
  );
  assert.deepEqual(
    sshConfigs.map(({ port }) => port),
    [2222],
  );
  assert.deepEqual(await selectedLabels(page), ["first.example"]);

  await holdAutosave(page);
  await field(page, "Label").fill("Typed last");
  await program.quit();
  const again = await start(t, program.userDataPath);
  await card(again.page, "Typed last").waitFor();
});

test("what is typed during the first save of a host outlasts its window", async (t) => {
  const { program, page } = await start(t);
  await addHost(page, "alpha");
  await program.startAgain(["--new-window"]);
  const other = await program.window(4);
  await other.getByRole("button", { name: "New host" }).click();
  const background = backgroundPid(program);
  const firstSave = await expectAction(other, "SAVE_HOST/request");
  process.kill(background, "SIGSTOP");
  try {
    await field(other, "IP or Hostname").fill("first");
    await firstSave.seen();
    await field(other, "Label").fill("Typed last");
    await other.close();
  } finally {
    process.kill(background, "SIGCONT");
  }
  await card(page, "Typed last").waitFor();
  assert.deepEqual((await storedHosts(page)).map(({ address }) => address).sort(), [
    "alpha.example",
    "first",
  ]);
});

test("a form of a stored host", async (t) => {
  const { program, page } = await start(t);
  for (const label of ["alpha", "beta", "gamma", "delta"]) await addHost(page, label);
  const question = page.getByText("Do you want to discard changes?");

  await t.test("is saved before another host opens, and when its screen is left", async () => {
    await edit(page, "alpha");
    await panel(page).getByLabel("SSH port").fill("2201");
    await card(page, "beta").click();
    await panel(page).locator('input[value="beta"]').waitFor();
    assert.equal((await storedHost(page, "alpha.example"))?.ssh_config?.port, 2201);

    const save = await expectAction(page, "SAVE_HOST/success");
    const timers = await holdAutosave(page);
    await panel(page).getByLabel("SSH port").fill("2202");
    await page.getByRole("button", { name: "Keychain" }).click();
    await save.seen();
    await timers.evaluate(({ release }) => release());
    await page.getByRole("button", { name: "Hosts", exact: true }).click();
    await close(page);
  });

  await t.test("asks before it is left without an address", async () => {
    await edit(page, "alpha");
    await field(page, "IP or Hostname").clear();
    await card(page, "beta").click();
    await question.waitFor();
    // The harmless answer has the focus.
    await page.keyboard.press("Enter");
    await question.waitFor({ state: "detached" });
    assert.equal(await field(page, "Label").inputValue(), "alpha");
    await card(page, "alpha").and(page.locator("[aria-selected=true]")).waitFor();

    const asked = page.waitForEvent("dialog");
    await page.close({ runBeforeUnload: true });
    assert.equal((await asked).type(), "beforeunload");
    await (await asked).dismiss();

    await card(page, "beta").click();
    await page.getByRole("button", { name: "Discard changes" }).click();
    await panel(page).locator('input[value="beta"]').waitFor();
    assert.equal((await storedHost(page, "alpha.example"))?.label, "alpha");
    await close(page);
  });

  await t.test("tells two groups of one name apart", async () => {
    const addGroup = async (label: string, parent_group?: GroupFields) =>
      (await saveRecord(page, "SAVE_GROUP", new Group({ label, parent_group }))) as GroupFields;
    await addGroup("Alive");
    await addGroup("web", await addGroup("Staging"));
    const live = await addGroup("web", await addGroup("Live"));
    await edit(page, "delta");
    await field(page, "Parent Group").fill("WE");
    await page.keyboard.press("Escape");
    assert.equal(await field(page, "Parent Group").inputValue(), "");

    await field(page, "Parent Group").fill("we");
    await page.getByRole("option", { name: "Staging web" }).click();
    await page.keyboard.press("Tab");
    await panel(page).locator("[aria-label=Tags]:focus").waitFor();
    await untilSaved(page);
    await field(page, "Parent Group").click();
    await page.keyboard.press("End");
    await page.keyboard.press("Enter");
    await untilSaved(page);
    await field(page, "Parent Group").click();
    await page.keyboard.press("Enter");
    await untilSaved(page);
    assert.equal((await storedHost(page, "delta.example"))?.group?.local_id, live.local_id);

    // In a field that was just emptied, Enter must not choose the first group.
    await field(page, "Parent Group").fill("");
    await page.keyboard.press("Enter");
    assert.equal(await field(page, "Parent Group").inputValue(), "web");
    await untilSaved(page);
    assert.equal((await storedHost(page, "delta.example"))?.group?.local_id, live.local_id);
    await field(page, "Parent Group").click();
    await panel(page).getByRole("button", { name: "Clear" }).first().click();
    await page.keyboard.press("Enter");
    await untilSaved(page);
    assert.equal((await storedHost(page, "delta.example"))?.group, null);

    // "Live" also stands in "Alive", which comes first.
    await field(page, "Parent Group").fill("Live");
    for (const key of ["ArrowDown", "ArrowUp", "Enter"]) await page.keyboard.press(key);
    // The next field, and not the window's first button.
    await page.keyboard.press("Tab");
    await panel(page).locator(":focus").waitFor();
    await close(page);
    assert.equal((await storedHost(page, "delta.example"))?.group?.label, "Live");
  });

  await t.test("has the keys to itself once a button that was pressed in it is gone", async () => {
    await edit(page, "alpha");
    // The arrow keys go on from the card whose pencil was pressed.
    await page.keyboard.press("ArrowRight");
    await panel(page).locator('input[value="beta"]').waitFor();
    await panel(page).getByRole("button", { name: "Show more" }).click();
    await panel(page).getByLabel("Environment Variable").click();
    const variables = slidForm(page, "Environment Variables");
    await variables.getByRole("button", { name: "Remove variable" }).click();
    for (const key of ["Enter", "Delete", "ArrowRight"]) await page.keyboard.press(key);
    await variables.getByText("Set environment variables for beta.").waitFor();
    assert.equal(await page.getByRole("dialog").count(), 0);
    await page.keyboard.press("Escape");
    await panel(page).waitFor({ state: "detached" });

    // The focus was still in the list.
    await edit(page, "delta");
    await panel(page).getByRole("button", { name: "Clear" }).first().click();
    await page.keyboard.press("Enter");
    await close(page);

    await edit(page, "alpha");
    await panel(page).getByRole("button", { name: "close-form" }).focus();
    await page.keyboard.down("Enter");
    await grid(page).and(page.locator(":focus")).waitFor();
    // It is still held, but the list stays.
    await page.keyboard.down("Enter");
    await page.keyboard.up("Enter");
    await page.keyboard.press("ArrowRight");
    await card(page, "beta").and(page.locator("[aria-selected=true]")).waitFor();
    assert.deepEqual(await page.evaluate(() => storeForUi.store.getState().terminals.all), {});
  });

  await t.test("keeps another window's change beside its own, and closes when the host is gone", async () => {
    await program.startAgain(["--new-window"]);
    const other = await program.window(4);
    await card(other, "gamma").waitFor();
    await edit(page, "gamma");
    // Without an address nothing is saved, so the label is still unsaved when the other change arrives.
    await field(page, "IP or Hostname").clear();
    await field(page, "Label").fill("gamma 2");
    const gamma = (await storedHost(other, "gamma.example"))!;
    await saveRecord(other, "SAVE_HOST", {
      host: { ...gamma, ssh_config: { ...gamma.ssh_config, port: 2203 } },
    });
    await panel(page).locator('input[value="2203"]').waitFor();

    // The window that asks whether to quit comes to the front, where the real keyboard reaches it.
    await other.getByRole("button", { name: "Menu", exact: true }).click();
    // A page that is busy for a moment is asked, too.
    await page.evaluate(() => {
      setTimeout(() => {
        const end = performance.now() + 2000;
        while (performance.now() < end);
      }, 0);
    });
    await other.getByRole("menuitem", { name: "Quit" }).click();
    const unsaved = page.getByText("What was typed into the open form is not saved yet.");
    await unsaved.waitFor();
    await pressInTopWindow("Escape", 2);
    await unsaved.waitFor({ state: "detached" });

    await field(page, "IP or Hostname").fill("gamma.example");
    await untilSaved(page);
    const merged = (await storedHost(page, "gamma.example"))!;
    assert.deepEqual([merged.label, merged.ssh_config?.port], ["gamma 2", 2203]);

    await field(page, "Label").fill("gamma 3");
    await requestInPage(other, "DELETE_HOSTS_AND_GROUPS", { hosts: [merged], groups: [] });
    await panel(page).waitFor({ state: "detached" });
    // A save that the closing form had sent would be stored before this one.
    await addHost(page, "epsilon");
    assert.equal(await storedHost(page, "gamma.example"), undefined);
    await other.close();
  });

  await t.test("stays with its text when the background process dies during the save", async () => {
    await edit(page, "beta");
    // Else the next background process may have stored the text before the failure has been looked at.
    await holdAutosave(page);
    const background = backgroundPid(program);
    const save = await expectAction(page, "SAVE_HOST/request");
    process.kill(background, "SIGSTOP");
    try {
      await field(page, "Label").fill("beta 2");
      await panel(page).getByRole("button", { name: "close-form" }).click();
      await save.seen();
    } finally {
      process.kill(background, "SIGKILL");
    }
    await panel(page).getByRole("alert").getByText("Changes could not be saved").waitFor();
    await panel(page).getByRole("button", { name: "Editing in progress" }).waitFor();
    assert.equal(await field(page, "Label").inputValue(), "beta 2");
    await close(page);
    assert.equal((await storedHost(page, "beta.example"))?.label, "beta 2");
  });
});
