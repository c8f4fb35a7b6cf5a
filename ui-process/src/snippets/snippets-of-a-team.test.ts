import assert from "node:assert/strict";
import { test } from "node:test";
import { Snippet } from "#shared/records/snippet.ts";
import { cardMenuEntries, chooseInCardMenu } from "#testing/hosts-screen.ts";
import { card } from "#testing/lists.ts";
import { startModelServer } from "#testing/model-server.ts";
import { showSnippets, storedSnippets } from "#testing/snippets.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { startTeam } from "#testing/team.ts";
import { startProgramOf } from "#testing/team-program.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";

test("the snippets of a signed-in member of a team", { timeout: 600_000 }, async (t) => {
  const model = await startModelServer(t);
  // Has to happen before the program starts, because a process receives its environment at launch.
  Object.assign(process.env, model.environment);
  const service = await startTestCloud(t);
  const { owner, add } = await startTeam(t, service, "ada");
  const bob = await add("bob");
  await owner.createVault("Audit", [owner, "Editor"], [bob, "Member"]);
  await owner.createVault("Lab", [owner, "Editor"], [bob, "Editor"]);
  await owner.store.setSnippet(new Snippet({ label: "Audit", script: "last", ...owner.inVault("Audit") }));
  // Sends the snippet to the cloud before bob's program starts and looks for its card.
  await owner.sync();
  const { page } = await startProgramOf(t, service, bob);
  await showSnippets(page);
  await card(page, "Audit").waitFor();

  await t.test("a snippet of a vault that they only view can be run and copied, and no more", async () => {
    // For a mere member the list has View where an editor has Edit, and neither Duplicate nor
    // Remove.
    assert.deepEqual(await cardMenuEntries(page, "Audit"), ["Run", "View", "Copy to"]);
    await chooseInCardMenu(page, "Audit", "Copy to", "Personal");
    // The two equal texts are the original in Audit and the copy in Personal.
    await untilEqual(() => storedSnippets(page), ["Audit: last", "Audit: last"]);
  });

  await t.test("a script comes from the model, or the form says why it does not", async () => {
    await page.getByRole("button", { name: "New snippet", exact: true }).click();
    const form = page.getByRole("form", { name: "New Snippet" });
    const generate = form.getByRole("button", { name: "Generate script" });
    await form.getByLabel("Action description").fill("Disk");
    // Four characters are too few for the button; with the fifth it can be clicked further down.
    assert.ok(await generate.isDisabled());
    await form.getByLabel("Action description").fill("Disks");
    await form.getByRole("combobox", { name: "Package" }).fill("Chores");
    await page.keyboard.press("Enter");
    await form.getByRole("button", { name: "Remove" }).waitFor();

    model.replyNext(500);
    // Begun before the click and awaited after it, so that an alert that is shown only briefly is
    // not missed.
    const told = form.getByRole("alert").innerText();
    await generate.click();
    // The dot does not match a line break, so the word "model" has to stand in the second line of
    // the alert.
    assert.match(
      await told,
      /^Snippet generation is not available at the moment, please try again later\.\n.*model/,
    );
    model.replyNext({ command: "df -h", description: "Shows the disks.", risk: "LOW" });
    await generate.click();
    // The label is the typed action description, not the description in the model's reply, and the
    // snippet is stored without a press on any save button.
    await untilEqual(async () => (await storedSnippets(page)).at(-1), "Chores/Disks: df -h");
    const saved = page.getByRole("form", { name: "Edit Snippet" });
    await saved.getByRole("button", { name: "close-form" }).click();
    await saved.waitFor({ state: "detached" });
  });

  await t.test("a package that is moved to a shared vault reaches a teammate with its snippet", async () => {
    await chooseInCardMenu(page, "Chores", "Move to", "Lab");
    // The owner syncs again on each attempt, since the move arrives only after bob's program has
    // sent it. The snippet from Audit has no package, hence the undefined.
    await untilEqual(async () => {
      await owner.sync();
      return owner.state.entities.snippets.map((snippet) => [snippet.script, snippet.package?.label]);
    }, [
      ["last", undefined],
      ["df -h", "Chores"],
    ]);
  });
});
