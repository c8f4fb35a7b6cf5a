/*
 * Runs the program against an SSH server and follows autocomplete in a remote shell from its first
 * offer to the filling in of a password. The subtests share one user, one page and the session
 * called "remote", so their order matters: the first opens the session and activates autocomplete,
 * the next two rely on that, and the last quits the program. Files are made and read directly on
 * disk, since the server runs on this machine.
 */
import assert from "node:assert/strict";
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import {
  AUTOCOMPLETE_ACTIVATION_STATE,
  setAutocompleteDisabledUntilTimestamp,
} from "#shared/state/terminal-settings.ts";
import {
  chooseRow,
  popupOf,
  shownRows,
  untilAutocompleteIsReady,
  untilLineIs,
  untilMarked,
  untilRowsBegin,
} from "#testing/autocomplete.ts";
import { openHosts } from "#testing/connection-flow.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { startProgram } from "#testing/program.ts";
import { saveHostAt, trustServer } from "#testing/saved-host.ts";
import { makeTestUser, startSshd } from "#testing/sshd.ts";
import {
  openShells,
  paneOf,
  serializedTerminal,
  splitWith,
  untilEqual,
  untilFocused,
} from "#testing/tab-bar.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { untilConnected, untilTerminalHasFocus, untilTerminalSays } from "#testing/terminal-tabs.ts";

test("autocomplete on a host", needsRoot("to make a user"), async (t) => {
  const user = makeTestUser(t);
  const sshd = await startSshd(t, ["KbdInteractiveAuthentication no"]);
  const program = await startProgram(t);
  const page = await program.window(3);
  const { keyboard } = page;
  await page.setViewportSize({ width: 1400, height: 900 });
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await trustServer(page, sshd);
  // The action is built here and passed in as plain data, because a function that runs in the page
  // cannot see the test's variables. The wait keeps the next step from starting before the store
  // holds the new state.
  const setAutocomplete = async (state: number) => {
    await page.evaluate(
      (action) => storeForUi.store.dispatch(action),
      setAutocompleteDisabledUntilTimestamp(state),
    );
    await page.waitForFunction(
      (state) =>
        storeForUi.store.getState().globalTerminalSettings.autocompleteDisabledUntilTimestamp === state,
      state,
    );
  };

  await t.test("a session that began while autocomplete was off is offered it", async () => {
    await setAutocomplete(AUTOCOMPLETE_ACTIVATION_STATE.DISABLED);
    await openHosts(
      page,
      await saveHostAt(page, "remote", sshd.port, { username: user.name, password: user.password }),
    );
    await untilConnected(page);
    await untilTerminalSays(page, `${user.name}@`);
    await untilTerminalHasFocus(page);
    await setAutocomplete(AUTOCOMPLETE_ACTIVATION_STATE.ENABLED);
    await untilRowsBegin(page, "activate autocomplete for this session");
    await chooseRow(page, 0);
    await untilAutocompleteIsReady(page);
    await untilLineIs(page, "");
  });

  await t.test("each offered name opens its file, and nothing else runs", async () => {
    const home = `/home/${user.name}`;
    const folder = "odd $(touch x) 'dir";
    const offered = ["$(touch x)", "a b", `it's "quoted"`, "z`touch x`;!!"];
    mkdirSync(join(home, folder));
    // Anyone may write here, so a `touch x` that did run as the test user would leave the file
    // that the last assertion looks for.
    chmodSync(join(home, folder), 0o777);
    // The last two names hold control characters and must not be offered. They come last so that
    // the numbers in the other files, 0 to 3, equal the indexes in `offered`.
    for (const [index, name] of [...offered, "line\ntouch x", "escape\x1b[2J"].entries()) {
      writeFileSync(join(home, folder, name), `file number ${index}\n`, { mode: 0o644 });
    }
    for (const index of offered.keys()) {
      // The folder begins with "odd", so this also needs a match that ignores case and a choice
      // that replaces the typed capitals.
      await keyboard.type("cat ~/OD");
      await untilMarked(page, "od");
      await untilRowsBegin(page, `${folder}/`);
      await chooseRow(page, 0);
      await untilEqual(async () => (await shownRows(page)).filter((row) => !row.startsWith("cat ")), offered);
      await chooseRow(page, index);
      await keyboard.press("Enter");
      await untilTerminalSays(page, `file number ${index}`);
      await untilLineIs(page, "");
    }
    assert.deepEqual([existsSync(join(home, "x")), existsSync(join(home, folder, "x"))], [false, false]);
  });

  await t.test("a chosen password is accepted, and reaches no other pane and no file", async () => {
    const heard = join(temporaryFolder(t), "heard");
    await openShells(page, "listener");
    await splitWith(page, "remote", "right");
    await paneOf(page, "listener").click();
    await untilFocused(page, "listener");
    await keyboard.type(`cat > ${heard}\n`);
    // The shell creates the file as it starts `cat`, so from here on the pane's input is recorded.
    await untilEqual(() => existsSync(heard), true);
    await paneOf(page, "remote").click();
    await paneOf(page, "remote").getByText("Broadcast").click();
    await untilEqual(() => page.getByRole("button", { name: "Broadcast", pressed: true }).count(), 2);
    await untilFocused(page, "remote");

    // The typed line shows the sum unsolved, so "let in 42" can appear only once the password was
    // accepted and the command ran.
    const command = `su ${user.name} -c 'echo let in $((6 * 7))'`;
    await keyboard.type(`${command}\n`);
    await untilEqual(() => shownRows(page), [user.name, "Add identity"]);
    await chooseRow(page, 0);
    await untilTerminalSays(page, "let in 42");
    await untilLineIs(page, "");
    await keyboard.type("git ch");
    await untilRowsBegin(page, "checkout");
    assert.equal(await popupOf(page).count(), 1);
    // The list is shown but not entered, so Enter still belongs to the shell. It also ends the
    // line for `cat`, which gets its input by whole lines.
    await keyboard.press("Enter");
    // A password that was broadcast would stand between these two lines.
    await untilEqual(() => readFileSync(heard, "utf8"), `${command}\ngit ch\n`);

    assert.ok(!(await serializedTerminal(page, "remote")).includes(user.password));
    // Quitting first lets the search cover what is written on the way out as well.
    await program.quit();
    assert.ok(!program.output().includes(user.password));
    const files = readdirSync(program.userDataPath, { recursive: true, withFileTypes: true }).filter((each) =>
      each.isFile(),
    );
    const telling = files.filter(({ parentPath, name }) =>
      readFileSync(join(parentPath, name)).includes(user.password),
    );
    assert.deepEqual(telling, []);
  });
});
