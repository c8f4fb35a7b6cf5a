/*
 * Runs the program on a temporary home folder with history files of bash, zsh and fish, and
 * follows their commands through import, rating, restart, pasting, saving as snippets and
 * deletion. The subtests depend on their order: they share one program and its data, and each
 * starts from the ratings and the open shell that the one before has left. A restart replaces
 * `program` and `page`, which the helpers read from the enclosing scope at each call.
 */
import assert from "node:assert/strict";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { markLocal } from "#shared/relay/mark-local.ts";
import { setLocalTerminalPath } from "#shared/state/local-terminal-path.ts";
import { setShellHistoryImportEnabled } from "#shared/state/terminal-settings.ts";
import { selectVaults } from "#shared/state/vaults.ts";
import { teamActions } from "#shared/vaults/test-team.ts";
import { backgroundPid, dispatchAll, expectAction } from "#testing/forms.ts";
import { keepPicture } from "#testing/keychain.ts";
import { startProgram } from "#testing/program.ts";
import {
  openSidePanel,
  pressInRow,
  rowOf,
  showSnippets,
  sidePanel,
  storedSnippets,
} from "#testing/snippets.ts";
import { openShells, untilEqual, untilFocused } from "#testing/tab-bar.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { untilTerminalSays } from "#testing/terminal-tabs.ts";

/**
 * The ratings expected from the files below. "echo from-bash" stands twice in the bash file and
 * gets 2, but "echo shared", once in bash and once in zsh, gets 1: the counts of different shells
 * are not added up.
 */
const imported = {
  "echo from-bash": 2,
  "echo shared": 1,
  "echo from-zsh ś": 1,
  "echo one\necho two": 1,
  "echo from-fish": 1,
};

test("commands are imported, counted, kept sealed and deleted", async (t) => {
  const home = temporaryFolder(t);
  writeFileSync(join(home, ".bash_history"), "echo from-bash\n#1700000000\necho shared\necho from-bash\n");
  // The second byte of "ś" is one that zsh escapes.
  writeFileSync(
    join(home, ".zsh_history"),
    "echo shared\n: 1700000000:0;echo from-zsh \xc5\x83\xbb\n: 1700000001:0;echo one\\\necho two\n",
    "latin1",
  );
  // Finding this folder, fish does not start to generate completions from the manual pages.
  mkdirSync(join(home, ".local/share/fish/generated_completions"), { recursive: true });
  writeFileSync(join(home, ".local/share/fish/fish_history"), "- cmd: echo from-fish\n  when: 1700000000\n");
  // Without a startup file, zsh would greet a new user with its setup questions instead of a
  // prompt.
  writeFileSync(join(home, ".zshrc"), "");
  // Bash must not add what the test types to the file that is imported again.
  writeFileSync(join(home, ".bashrc"), "unset HISTFILE; HISTCONTROL=\n");
  // Leads the shells and the import to the files above rather than to those of whoever runs the
  // test.
  const env = {
    HOME: home,
    XDG_DATA_HOME: join(home, ".local/share"),
    XDG_CONFIG_HOME: join(home, ".config"),
  };
  let program = await startProgram(t, { env });
  let page = await program.window(3);
  // An object keyed by command makes the comparisons independent of the order in which the
  // commands are stored.
  const ratings = () =>
    page.evaluate(() =>
      Object.fromEntries(
        storeForUi.store.getState().entities.historyCommands.map(({ script, rating }) => [script, rating]),
      ),
    );
  const restart = async () => {
    await program.quit();
    // The same data folder carries the stored history over; `program` on the right is still the
    // one that has quit.
    program = await startProgram(t, { env, userDataPath: program.userDataPath });
    page = await program.window(3);
    await page.waitForFunction(() => storeForUi.store.getState().authorized);
  };
  async function openShell(name: string, firstCommand?: string): Promise<void> {
    await dispatchAll(page, [setLocalTerminalPath({ path: `/usr/bin/${name}` })]);
    await openShells(page, name);
    await untilFocused(page, name);
    await openSidePanel(page, "History");
    // Once a command from this shell's own file is listed, its import has reached the panel.
    if (firstCommand) await rowOf(sidePanel(page), firstCommand).waitFor();
  }
  async function typeIntoShell(text: string): Promise<void> {
    // Several shells are open by now, and only the visible terminal may receive the text.
    await page.locator(".xterm").filter({ visible: true }).click();
    await page.keyboard.type(text);
  }
  // "echo hidden" and "echo unrecorded" are left out on purpose: `untilEqual` would not be
  // satisfied if either were recorded.
  const all = { ...imported, "echo $((6 * 7))-ran": 2, "echo last": 1, "echo end": 1 };

  await t.test("the import is off at first, and then reads the files of three shells", async () => {
    await page.waitForFunction(() => storeForUi.store.getState().authorized);
    await openShell("fish");
    await sidePanel(page)
      .getByText('"Import shell history" in the Terminal settings adds earlier ones.')
      .waitFor();
    // A shell is running, yet nothing has been read from its file while the setting is off.
    assert.deepEqual(await ratings(), {});
    await dispatchAll(page, [setShellHistoryImportEnabled(true)]);
    await rowOf(sidePanel(page), "echo from-fish").waitFor();
    await openShell("zsh", "echo from-zsh ś");
    await openShell("bash", "echo from-bash");
    await untilEqual(ratings, imported);
  });

  await t.test("a run raises the rating; an empty line and a command behind a blank do not", async () => {
    // Runs the command twice, with an empty line and a command behind a blank in between, so its
    // rating must be 2. It prints "42-ran", which keeps the output distinct from the command
    // itself.
    await typeIntoShell("echo $((6 * 7))-ran\n\n echo hidden\necho $((6 * 7))-ran\n");
    // Bash then leaves such a line out of its own history, whose last entry is the command before it.
    await page.keyboard.type(" HISTCONTROL=ignorespace\necho last\n echo unrecorded\necho end\n");
    await untilEqual(ratings, all);
  });

  await t.test("a second import and a restart change no rating, and no file shows a command", async () => {
    await program.quit();
    // Searches the program's data after it has quit. Reading as latin1 turns each byte into one
    // character, so binary files can be searched for plain text as well. The pattern `))-ran`
    // matches the typed command, not its output.
    const showing = readdirSync(program.userDataPath, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => join(parentPath, name))
      .filter((file) => /from-bash|from-fish|\)\)-ran/.test(readFileSync(file, "latin1")));
    assert.deepEqual(showing, []);

    await restart();
    await openShells(page, "after the restart");
    // Nothing has opened the side panel since the restart, so it must have come back with this tab
    // by itself.
    await sidePanel(page).getByRole("tab", { name: "History", selected: true }).waitFor();
    await openShell("bash", "echo from-bash");
    await openShell("fish", "echo from-fish");
    // zsh comes last because the next subtest pastes into it.
    await openShell("zsh", "echo from-zsh ś");
    await typeIntoShell("echo last\n");
    // Only the run just typed counts, from 1 to 2; reading the three files again has added
    // nothing.
    await untilEqual(ratings, { ...all, "echo last": 2 });
  });

  await t.test(
    "a command of several lines is pasted without running, and the top three become snippets",
    async () => {
      // The shell asks for marked pastes once it is back at its prompt.
      await page.waitForFunction(
        () =>
          [...singletonsForUi.mediatorPool.values()].at(-1)!.terminalApi.terminal.modes.bracketedPasteMode,
      );
      await pressInRow(rowOf(sidePanel(page), "echo one"), "Paste");
      await untilFocused(page, "zsh");
      // The paste leaves "echo one" and "echo two" waiting at the prompt, so the typed word joins
      // the second line. Had the paste run at once, "two" would have been printed without "three".
      await page.keyboard.type(" three\n");
      await untilTerminalSays(page, /\none\ntwo three/);
      const hint = sidePanel(page).getByRole("region", { name: "Top commands" });
      const note = hint.getByText("Saving shares them with everybody in Team vault.");
      // The note about sharing must be absent until a team vault is selected.
      assert.equal(await note.count(), 0);
      await dispatchAll(page, [...teamActions({ Team: "Editor" }), markLocal(selectVaults([1]))]);
      await note.waitFor();
      await keepPicture(page, "top-commands");
      await hint.getByRole("button", { name: "Save" }).click();
      await sidePanel(page).getByRole("tab", { name: "Snippets", selected: true }).waitFor();
      // The text before the colon is the label, which is empty for snippets saved from the hint.
      assert.deepEqual(await storedSnippets(page), [
        ": echo from-zsh ś",
        ": echo one\necho two",
        ": echo shared",
      ]);
    },
  );

  await t.test(
    "the Shell History screen saves a command under a label, and deletes all for good",
    async () => {
      // The pasted lines with the added word were run as one command and form an entry of their
      // own.
      await untilEqual(async () => (await ratings())["echo one\necho two three"], 1);
      await showSnippets(page);
      await page.getByRole("button", { name: "Shell History" }).click();
      const screen = page.getByRole("form", { name: "Shell History" });
      await pressInRow(rowOf(screen, "echo from-bash"), "Save");
      await screen.getByPlaceholder("Set a label").fill("Greet");

      // The save is lost with the background process, which starts again by itself.
      const background = backgroundPid(program);
      // A stopped process cannot answer, so the request is certain to be still open when the
      // process is killed.
      process.kill(background, "SIGSTOP");
      const request = await expectAction(page, "SET_SNIPPET/request");
      await page.keyboard.press("Enter");
      await request.seen();
      process.kill(background, "SIGKILL");
      await page.getByText("The snippet was not saved").waitFor();
      // The failure must leave the form usable; its label is still there, and pressing Enter again
      // saves the snippet.
      await screen.getByRole("button", { name: "Done", disabled: false }).waitFor();
      await screen.getByPlaceholder("Set a label").click();
      await page.keyboard.press("Enter");
      await untilEqual(async () => (await storedSnippets(page)).at(-1), "Greet: echo from-bash");

      await screen.getByRole("button", { name: "Three dots button" }).click();
      await page.getByRole("menuitem", { name: "Delete All" }).click();
      await screen.getByText("No commands yet").waitFor();
      // Only a restart shows that the deletion reached the stored data and not just the window's
      // state.
      await restart();
      assert.deepEqual(await ratings(), {});
    },
  );
});
