/*
 * Drives the real program through the life of a snippet: creation, restart, runs on several hosts,
 * reconnect, side panel, copy, drag and removal. The parts share one program, one server and one
 * output file, and each relies on what the earlier ones left behind, so they cannot be reordered
 * or run alone. Whether a script ran is read from the file it appends to: each run adds a line, so
 * the number of lines counts the runs and the number of different lines counts the sessions.
 */
import assert from "node:assert/strict";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { Group, type GroupFields } from "#shared/records/group.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { saveRecord } from "#testing/connection-flow.ts";
import { freePort } from "#testing/free-port.ts";
import { chooseInCardMenu, dragCard, dropCard } from "#testing/hosts-screen.ts";
import { card, drawnLabels } from "#testing/lists.ts";
import { startProgram } from "#testing/program.ts";
import { saveHostAt, startServerWithKey, trustServer } from "#testing/saved-host.ts";
import {
  openSidePanel,
  pressInRow,
  rowOf,
  showSnippets,
  sidePanel,
  storedSnippets,
} from "#testing/snippets.ts";
import { dropSessions } from "#testing/sshd.ts";
import { paneOf, runInPane, serializedTerminal, untilEqual, untilFocused } from "#testing/tab-bar.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { connectionProcesses } from "#testing/terminal-tabs.ts";

test("a snippet is made, kept, and run on many hosts", async (t) => {
  const file = join(temporaryFolder(t), "runs");
  // Each session has a port of its own at the client's end.
  const script = `echo $SSH_CLIENT >> ${file}`;
  // Before the first run there is no file, which counts as no runs. The trim removes the last line
  // break, which would otherwise count as one more run.
  const runs = () => (existsSync(file) ? readFileSync(file, "utf8").trim().split("\n") : []);
  // Both variables are replaced at the restart. The helpers below read page at each call and so
  // follow along.
  let program = await startProgram(t);
  let page = await program.window(3);
  const form = (name: string) => page.getByRole("form", { name });
  const check = (name: string) =>
    page.getByRole("list", { name: "Hosts and groups" }).getByRole("checkbox", { name, exact: true });
  const untilStored = (...snippets: string[]) => untilEqual(() => storedSnippets(page), snippets);
  // Sorted, so the expected states are written in alphabetical order and not in the order of the
  // hosts.
  const untilSessionsAre = (...states: string[]) =>
    untilEqual(async () => (await connectionProcesses(page)).sort(), states);

  const { sshd, saveHost } = await startServerWithKey(t, page);
  await trustServer(page, sshd);
  const group = await saveRecord<GroupFields>(page, "SAVE_GROUP", new Group({ label: "fleet" }));
  // Nothing listens on a port that was just found free, so a connection to this host fails.
  const down = await saveHostAt(page, "down", await freePort(), { username: "nobody", password: "none" });
  // Three hosts go into the group fleet. The one saved after the loop stays outside and serves as
  // a separate target later.
  for (const host of [down, await saveHost("one"), await saveHost("two")]) {
    await saveRecord(page, "SAVE_HOST", { host: { ...host, group } });
  }
  const apart = await saveHost("apart");

  await t.test("a new snippet in a new package outlasts a restart", async () => {
    await showSnippets(page);
    const scriptField = form("New Snippet").getByRole("textbox", { name: /^Script/ });
    // Matches the script field only while it is marked as invalid, so waiting for it means waiting
    // for the mark.
    const marked = scriptField.and(page.locator("[aria-invalid=true]"));
    const begin = async () => {
      await page.getByRole("button", { name: "New snippet", exact: true }).click();
      assert.ok(await form("New Snippet").getByRole("button", { name: "Run" }).isDisabled());
      await form("New Snippet").getByLabel("Action description").fill("Sign");
      // A form that has just been opened must not complain about the empty script yet.
      assert.equal(await marked.count(), 0);
    };
    await begin();
    // The first answer keeps the form open with its text, so the second round can press Escape on
    // the same form and discard it.
    for (const answer of ["Keep editing", "Discard changes"]) {
      await page.keyboard.press("Escape");
      await page.getByRole("button", { name: answer }).click();
      // Whoever goes on sees what is missing.
      if (answer === "Keep editing") await marked.waitFor();
    }
    await form("New Snippet").waitFor({ state: "detached" });
    await begin();
    await scriptField.focus();
    const packageField = form("New Snippet").getByRole("combobox", { name: "Package" });
    await packageField.fill("Chores");
    // Moving from the empty script field to the package field is enough to mark it.
    await marked.waitFor();
    await page.keyboard.press("Tab");
    const remove = form("New Snippet").getByRole("button", { name: "Remove" });
    await remove.waitFor();
    // Emptying the field and confirming takes the package away again, which the vanishing Remove
    // button shows.
    await packageField.fill("");
    await page.keyboard.press("Enter");
    await remove.waitFor({ state: "detached" });
    await packageField.fill("Chores");
    await page.keyboard.press("Tab");
    await remove.waitFor();
    // With the package confirmed by Tab, the focus has to land in the script field, the next one
    // to be filled in.
    await scriptField.and(page.locator(":focus")).waitFor();
    await scriptField.fill(script);
    await untilStored(`Chores/Sign: ${script}`);

    await program.quit();
    // Starts on the same data folder, so whatever appears afterwards was read from disk.
    program = await startProgram(t, { userDataPath: program.userDataPath });
    page = await program.window(3);
    await showSnippets(page);
    await untilEqual(() => drawnLabels(page), ["Chores", "Sign"]);
  });

  await t.test("without targets it asks for some, and a host that is down holds up no other", async () => {
    await card(page, "Sign").dblclick();
    await check("one").click();
    // One of three hosts is picked, which leaves the group neither on nor off.
    await check("fleet").and(page.locator("[data-indeterminate=true]")).waitFor();
    // A partly picked group is cleared first.
    await check("fleet").click();
    await check("one").and(page.locator(":not(:checked)")).waitFor();
    await page.getByPlaceholder("Search").last().press("ArrowDown");
    // The group is empty at this point, so Space picks all three, including the host that is down.
    await check("fleet").and(page.locator(":focus")).press("Space");
    await check("down").and(page.locator(":checked")).waitFor();
    await page.locator("[data-right-slider]").getByRole("button", { name: "Run" }).click();

    // The first state belongs to the host that is down, the other two to one and two.
    await untilSessionsAre("error", "succeeded", "succeeded");
    // Two different lines mean that both reachable hosts ran the script, each in a session of its
    // own.
    await untilEqual(() => new Set(runs()).size, 2);
    // Running on picked hosts has also stored them as the snippet's targets.
    await untilStored(`Chores/Sign: ${script} → down one two`);
    // Tidying away the shell's set-up must not take the snippet's own lines with it.
    await untilEqual(async () => (await serializedTerminal(page, "one")).includes("echo $SSH_CLIENT"), true);
  });

  await t.test("a reconnect does not run it again", async () => {
    await page.getByRole("button", { name: "Split view" }).click();
    // Only the two sessions that worked are followed; the host that is down never gets as far as
    // running the script.
    const ids = await page.evaluate(() =>
      Object.values(storeForUi.store.getState().terminals.all)
        .filter(({ title }) => title !== "down")
        .map(({ id }) => id),
    );
    const untilStartupIs = (wanted: string) =>
      page.waitForFunction(
        ({ ids, wanted }) =>
          ids.every(
            (id) => storeForUi.store.getState().terminals.all[id]?.startupContextRestorationState === wanted,
          ),
        { ids, wanted },
      );
    // With automatic reconnect on, the dropped sessions could come back by themselves and never be
    // seen together in the error state.
    await page.evaluate(() => storeForUi.store.dispatch({ type: "DISABLE_AUTORECONNECT" }));
    await page.waitForFunction(() => !storeForUi.store.getState().globalTerminalSettings.autoreconnect);
    // The sessions are cut only after the script has run, so a later run could not be mistaken for
    // the first one.
    await untilStartupIs("restored");
    await dropSessions(sshd);
    await untilSessionsAre("error", "error", "error");
    for (const terminalId of ids) {
      await page.evaluate(
        (payload) =>
          storeForUi.store.dispatch({
            type: "RECONNECT_TERMINAL",
            payload,
            meta: { scope: "local" },
          } as never),
        { terminalId, connectionOrigin: "Test" },
      );
    }
    // The state changes from restored to skipped: the new session has left out the snippet.
    await untilStartupIs("skipped");
    await untilSessionsAre("error", "succeeded", "succeeded");
    // Still the two lines of the first run. A repeated script would have made it four.
    for (const title of ["one", "two"]) assert.equal(await runInPane(page, title, `wc -l < ${file}`), "2");
  });

  await t.test("the panel runs it in the active pane, and in all while they broadcast", async () => {
    await openSidePanel(page, "Snippets");
    assert.equal(await sidePanel(page).getByRole("tab", { name: "History" }).count(), 0);
    await sidePanel(page)
      .getByRole("button", { name: /^Chores/ })
      .click();
    await rowOf(sidePanel(page), "Sign").dblclick({ position: { x: 60, y: 20 } });
    // Two lines from before and one more, as only the active pane ran the snippet.
    await untilEqual(() => runs().length, 3);
    await untilFocused(page, "two");
    await page.keyboard.press("Control+Alt+B");
    await paneOf(page, "one").getByRole("button", { name: "Broadcast", pressed: true }).waitFor();
    await pressInRow(rowOf(sidePanel(page), "Sign"), "Run");
    // Leaves out the first three lines; the remaining ones have to come from two different
    // sessions.
    await untilEqual(() => new Set(runs().slice(3)).size, 2);
    // Broadcast is switched off before the check below, whose command would otherwise be typed
    // into both panes.
    await page.keyboard.press("Control+Alt+B");
    await paneOf(page, "one")
      .getByRole("button", { name: "Broadcast", pressed: true })
      .waitFor({ state: "detached" });
    // Two from the first run, one from the active pane and two from the broadcast make five.
    for (const title of ["one", "two"]) assert.equal(await runInPane(page, title, `wc -l < ${file}`), "5");
  });

  await t.test("a copy keeps package and targets, which are then changed", async () => {
    await showSnippets(page);
    await form("Edit Snippet").waitFor({ state: "detached" });
    await chooseInCardMenu(page, "Sign", "Duplicate");
    await chooseInCardMenu(page, "Sign (1)", "Edit");
    await form("Edit Snippet").getByRole("button", { name: "Edit", exact: true }).click();
    await check("down").click();
    await check("apart").click();
    await page.locator("[data-right-slider]").getByRole("button", { name: "Save" }).click();
    // The copy loses down and gains apart, while the original keeps its three targets, so the two
    // do not share one list.
    await untilStored(`Chores/Sign (1): ${script} → apart one two`, `Chores/Sign: ${script} → down one two`);
    await form("Edit Snippet").getByRole("button", { name: "close-form" }).click();
    await form("Edit Snippet").waitFor({ state: "detached" });
  });

  await t.test(
    "a snippet is dragged into a package, which is opened and removed with all it holds",
    async () => {
      await saveRecord(page, "SET_SNIPPET", new Snippet({ label: "Loose", script: "true" }));
      await saveRecord(page, "SET_SNIPPET", new Snippet({ label: "Stays", script: "false" }));
      await card(page, "Stays").waitFor();
      assert.ok(await dragCard(page, "Loose", "Chores"));
      await dropCard(page);
      // The three are Sign, its copy and the snippet just dropped.
      await card(page, "Chores").getByText("3 snippets").waitFor();
      await card(page, "Chores").dblclick();
      await untilEqual(() => drawnLabels(page), ["Loose", "Sign", "Sign (1)"]);
      await page.getByRole("button", { name: "All snippets" }).click();
      await chooseInCardMenu(page, "Chores", "Remove");
      // The question counts the contents of the package too, not only the chosen card.
      const question = page.getByRole("dialog").filter({ hasText: "remove 1 package and 3 snippets?" });
      await question.getByRole("button", { name: "Remove" }).click();
      // Only the snippet outside the package is left, so the removal took all three inside and
      // nothing else.
      await untilStored("Stays: false");
      await untilEqual(() => drawnLabels(page), ["Stays"]);
    },
  );

  await t.test("what was just typed into the open panel runs, as the card shows it", async () => {
    const output = join(temporaryFolder(t), "output");
    // The saved target lets the double click run at once, without asking for hosts.
    const old = { label: "Typed", script: `echo old >> ${output}`, targetHosts: [apart] };
    await saveRecord(page, "SET_SNIPPET", new Snippet(old));
    // The assertion relies on the card being visible, as boundingBox gives null otherwise.
    const left = async () => (await card(page, "Typed").boundingBox())!.x;
    const before = await left();
    await chooseInCardMenu(page, "Typed", "Edit");
    // Once the panel is in place, the cards make room for it, and one must not move between two clicks.
    await untilEqual(async () => (await left()) !== before, true);
    await form("Edit Snippet")
      .getByRole("textbox", { name: /^Script/ })
      .fill(`echo new >> ${output}`);
    // Follows the typing directly, so the run itself has to see to it that the new text is saved.
    await card(page, "Typed").dblclick();
    // The script appends, so this exact content also rules out that the old text ran before the
    // new one.
    await untilEqual(() => existsSync(output) && readFileSync(output, "utf8"), "new\n");
  });
});
