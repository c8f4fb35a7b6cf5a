/*
 * Checks the autocomplete popup in one running program with real local shells. Three shells first
 * go through the same script of keys, bash then gets the detailed cases, and the last subtests
 * open shells that start without integration. The steps type something, wait until the line or the
 * rows are as expected, and then go on, because the shell and the popup answer at their own pace.
 * The bash cases share one shell, so each has to leave an empty line, and saved records stay for
 * the cases that follow.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { Identity } from "#shared/records/identity.ts";
import { Snippet } from "#shared/records/snippet.ts";
import {
  abandonLine,
  chooseRow,
  descriptionOf,
  makeHome,
  openLocalShell,
  popupOf,
  shownRows,
  untilAutocompleteIsReady,
  untilLineIs,
  untilMarked,
  untilPopupIsClosed,
  untilRowsBegin,
} from "#testing/autocomplete.ts";
import { saveRecord } from "#testing/connection-flow.ts";
import { startProgram } from "#testing/program.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { terminalText, untilTerminalSays } from "#testing/terminal-tabs.ts";

const OFFER = "activate autocomplete for this session";

/** Gives a function that tells whether the popup has appeared since. */
async function watchPopup(page: Page): Promise<() => Promise<boolean>> {
  // A popup that is still open would be found at the next change of the page and wrongly count as
  // a new one.
  await untilPopupIsClosed(page);
  // The handle keeps the object in the page, where the observer sets it and the returned function
  // reads it later. Once true, `popup` stays true, so even a popup that has closed again is
  // noticed.
  const seen = await page.evaluateHandle(() => {
    const seen = { popup: false };
    new MutationObserver(() => {
      seen.popup ||= document.querySelector("[aria-label='Terminal autocompletion popup']") !== null;
    }).observe(document.body, { childList: true, subtree: true });
    return seen;
  });
  return () => seen.evaluate(({ popup }) => popup);
}

const disabledUntil = (page: Page) =>
  page.evaluate(() => storeForUi.store.getState().globalTerminalSettings.autocompleteDisabledUntilTimestamp);

test("autocomplete in local shells", async (t) => {
  // The space in "my docs/a note" makes a completed path need quoting, and "uniq" is enough to
  // find the text file.
  const home = makeHome(t, {
    "unique-name.txt": "its content\n",
    "my docs/a note": "a note's content\n",
    // It ends with the three characters of an arrow key.
    menu: "printf '\\nchoose> '; read -rsn3 </dev/tty; echo chosen",
  });
  const page = await (await startProgram(t, { env: { HOME: home } })).window(3);
  const { keyboard } = page;
  const openShell = async (path: string) => {
    const close = await openLocalShell(page, path);
    await untilAutocompleteIsReady(page);
    await untilLineIs(page, "");
    return close;
  };
  // The pattern takes a whole line with trailing spaces at most, so "first" matches the output and
  // not the typed "echo first". The text goes into the pattern unescaped. The empty line
  // afterwards shows that the shell is back at its prompt.
  const untilPrinted = async (line: string) => {
    await untilTerminalSays(page, new RegExp(`^${line} *$`, "m"));
    await untilLineIs(page, "");
  };

  // Each entry holds a shell, the line that turns on its vi keys, and the line that binds Ctrl+G
  // to the menu script.
  for (const [shell, viKeys, bindMenu] of [
    ["bash", "set -o vi", `bind -x '"\\C-g": bash ~/menu'`],
    ["zsh", "bindkey -v", "menu() { bash ~/menu; zle reset-prompt }; zle -N menu; bindkey '^G' menu"],
    ["fish", "fish_vi_key_bindings", "bind \\cg 'bash ~/menu; commandline -f repaint'"],
  ]) {
    await t.test(`${shell} keeps its keys until the user enters the list`, async (t) => {
      t.after(await openShell(`/usr/bin/${shell}`));
      await keyboard.type("echo first\n");
      await untilPrinted("first");
      await keyboard.type("cat uniq");
      await untilRowsBegin(page, "unique-name.txt");
      // No row is active, so Tab goes to the shell, whose own completion finishes the name and
      // adds the space.
      await keyboard.press("Tab");
      await untilLineIs(page, "cat unique-name.txt ");
      await abandonLine(page);

      await keyboard.type("basename unique");
      await untilRowsBegin(page, "unique-name.txt");
      // Enter also belongs to the shell here: it runs the line as typed and prints "unique", not
      // the name in the offered row.
      await keyboard.press("Enter");
      await untilPrinted("unique");

      // fish looks for earlier lines that hold what is typed, the others ignore it.
      await keyboard.type("s");
      await popupOf(page).waitFor();
      await keyboard.press("ArrowUp");
      // The watch starts after the first ArrowUp has closed the popup. From then on the arrows
      // walk through the shell's history, and no recalled line may open it again.
      const hasAppeared = await watchPopup(page);
      await untilLineIs(page, "basename unique");
      await keyboard.press("ArrowUp");
      await untilLineIs(page, "echo first");
      await keyboard.press("ArrowDown");
      await untilLineIs(page, "basename unique");
      await keyboard.press("ArrowDown");
      await untilLineIs(page, "s");
      assert.equal(await hasAppeared(), false);
      await abandonLine(page);

      await keyboard.type("git ch");
      await untilRowsBegin(page, "checkout", "cherry-pick");
      await chooseRow(page, 0);
      await untilLineIs(page, "git checkout ");
      await abandonLine(page);

      // The typed word has an open quote and the wrong case. Choosing rows replaces all of it, so
      // the line ends with the real names and with backslashes in place of the quote.
      await keyboard.type("cat 'MY d");
      await untilMarked(page, "my d");
      await untilRowsBegin(page, "my docs/");
      await chooseRow(page, 0);
      // A chosen folder leaves the word open, and the rows of its contents follow.
      await untilRowsBegin(page, "a note");
      await chooseRow(page, 0);
      await untilLineIs(page, "cat my\\ docs/a\\ note ");
      await keyboard.press("Enter");
      await untilPrinted("a note's content");

      // A menu that a key opens below the prompt gets the arrow keys.
      await keyboard.type(`${bindMenu}\n`);
      await untilLineIs(page, "");
      await keyboard.press("Control+G");
      await untilTerminalSays(page, /^choose>/m);
      // If the popup took this key, the script's `read` would go on waiting and "chosen" would not
      // be printed.
      await keyboard.press("ArrowDown");
      await untilTerminalSays(page, /chosen$/m);
      await untilLineIs(page, "");

      // With the keys of vi, the first Escape closes the popup and leaves the insert mode.
      await keyboard.type(`${viKeys}\n`);
      await untilLineIs(page, "");
      await keyboard.type("git ch");
      await untilRowsBegin(page, "checkout");
      await keyboard.press("Escape");
      await untilPopupIsClosed(page);
      // fish would take keys that follow at once for one with Alt.
      if (shell === "fish") await untilTerminalSays(page, "[N]");
      // In vi's command mode "cc" clears the line and starts inserting, so "echo edited" replaces
      // "git ch". In insert mode the same keys would merely be added to the old line.
      await keyboard.type("ccecho edited\n");
      await untilTerminalSays(page, /^edited *$/m);
    });
  }

  await t.test("in bash", async (t) => {
    t.after(await openShell("/usr/bin/bash"));
    // A locator is looked up anew at each use. A count of 0 means that the user is not in the
    // list.
    const activeRow = popupOf(page).getByRole("option", { selected: true });

    await t.test("the list wraps, describes its active row, and is left by any other key", async () => {
      await keyboard.type("git cherr");
      await untilMarked(page, "cherr");
      // Three deletions turn "cherr" into "ch", so the rows have to widen again, not just narrow.
      for (let count = 0; count < 3; count++) await keyboard.press("Backspace");
      await untilLineIs(page, "git ch");
      await untilMarked(page, "ch");
      await untilRowsBegin(page, "checkout", "cherry-pick");
      assert.equal(await activeRow.count(), 0);
      const last = (await shownRows(page)).at(-1)!;
      // The first ArrowDown enters the list at its top. ArrowUp from there wraps to the last row,
      // and ArrowDown from the last wraps back to the top.
      const steps = [
        ["ArrowDown", "checkout"],
        ["Tab", "cherry-pick"],
        ["Shift+Tab", "checkout"],
        ["ArrowUp", last],
        ["ArrowDown", "checkout"],
      ];
      for (const [key, row] of steps) {
        await keyboard.press(key!);
        await untilEqual(() => activeRow.textContent(), row);
      }
      assert.match(await descriptionOf(page).innerText(), /^Switch branches/);
      // Letters typed while a row is active still reach the line, and the list stays open without
      // an active row.
      await keyboard.type("er");
      await untilMarked(page, "cher");
      await untilRowsBegin(page, "cherry-pick");
      assert.equal(await activeRow.count(), 0);
      await popupOf(page).getByRole("option", { name: "cherry-pick" }).click();
      await untilLineIs(page, "git cherry-pick ");
      await abandonLine(page);
    });

    await t.test("the list changes sides when the window leaves too little room below it", async () => {
      await page.setViewportSize({ width: 1000, height: 800 });
      // Twelve printed lines on a cleared screen bring the prompt to a known height, with room for
      // the list below it at 800 pixels but not at 460.
      await keyboard.type("clear; seq 7001 7012\n");
      await untilPrinted("7012");
      await keyboard.type("git ch");
      await untilRowsBegin(page, "checkout");
      const top = async () => (await popupOf(page).boundingBox())!.y;
      const below = await top();
      await page.setViewportSize({ width: 1000, height: 460 });
      // A smaller y is higher on the page, so the list has moved up. It must return to its exact
      // old place when the room is back.
      await untilEqual(async () => (await top()) < below, true);
      await page.setViewportSize({ width: 1000, height: 800 });
      await untilEqual(top, below);
      await abandonLine(page);
    });

    await t.test("Escape and a click beside it close it, and it stays closed inside a line", async () => {
      await keyboard.type("git c");
      await popupOf(page).getByRole("option", { name: "clone" }).waitFor();
      await keyboard.press("Escape");
      await untilPopupIsClosed(page);
      // At the end of the line, another letter opens the list again after Escape.
      await keyboard.type("h");
      await untilRowsBegin(page, "checkout");
      await page.getByRole("main").click({ position: { x: 50, y: 300 } });
      const hasAppeared = await watchPopup(page);
      // Puts the cursor before the "h". The shell then holds "git clh", and the expected "git cl"
      // is the part before the cursor.
      await keyboard.press("ArrowLeft");
      await keyboard.type("l");
      await untilLineIs(page, "git cl");
      await keyboard.type("o");
      await untilLineIs(page, "git clo");
      assert.equal(await hasAppeared(), false);
      await abandonLine(page);
    });

    await t.test("neither Ctrl+D inside a line nor a pasted line break ends it", async () => {
      // Ctrl+A goes to the start, where Ctrl+D deletes the stray "x"; on an empty line it would
      // end the shell. Ctrl+E returns to the end for the "h".
      await keyboard.type("xgit c");
      await keyboard.press("Control+A");
      await keyboard.press("Control+D");
      await keyboard.press("Control+E");
      await keyboard.type("h");
      await untilLineIs(page, "git ch");
      await untilRowsBegin(page, "checkout");
      await abandonLine(page);

      await page.evaluate(() => navigator.clipboard.writeText("echo one\necho two"));
      await keyboard.press("Control+Shift+V");
      // Without the m flag, `$` is the end of the whole text, so no output may follow the pasted
      // lines: neither has run.
      await untilTerminalSays(page, /echo one\necho two$/);
      await abandonLine(page);
      await keyboard.type("git ch");
      await untilRowsBegin(page, "checkout");
      await abandonLine(page);
    });

    await t.test(
      "the rows follow the line while a command's data is slow to come, until the wheel turns",
      async () => {
        // Holds the command's data back until `release` is called, so that the order of events
        // doesn't depend on timing.
        const { promise: released, resolve: release } = Promise.withResolvers<void>();
        await page.route("**/commands/docker.json", (route) => released.then(() => route.continue()));
        await keyboard.type("docker uni");
        await untilMarked(page, "uni");
        await untilRowsBegin(page, "unique-name.txt");
        // Deletes "uni", so the line changes while the data is still held back. When it comes, the
        // rows must fit "pul" and not the word that stood there at the request.
        await keyboard.press("Control+W");
        await keyboard.type("pul");
        await untilLineIs(page, "docker pul");
        release();
        await untilRowsBegin(page, "pull");
        await untilMarked(page, "pul");
        await page.getByRole("main").hover({ position: { x: 50, y: 300 } });
        await page.mouse.wheel(0, -100);
        await untilPopupIsClosed(page);
        await abandonLine(page);
      },
    );

    await t.test("a program gets every key, on the full screen or not", async () => {
      const hasAppeared = async () => (await popupOf(page).count()) > 0;
      // `tput smcup` switches to the terminal's alternate screen and `tput rmcup` switches back;
      // the second round stays on the normal one.
      for (const [before, after] of [
        ["tput smcup;", "tput rmcup;"],
        ["", ""],
      ]) {
        const mark = before ? "full" : "plain";
        // The typed text holds `$?`, so the mark followed by 0 appears only once the command runs.
        // The program then reads a line and prints its length.
        await keyboard.type(`${before} echo ${mark}$?; read -r a; ${after} echo "${mark}:\${#a}"\n`);
        await untilTerminalSays(page, `${mark}0`);
        await keyboard.press("ArrowDown");
        await keyboard.type("git ch");
        await untilTerminalSays(page, "Bgit ch");
        assert.equal(await hasAppeared(), false);
        await keyboard.press("Enter");
        // The nine characters are the three of the arrow key and the six of "git ch", so the
        // program has received them all.
        await untilPrinted(`${mark}:9`);
      }
    });

    await t.test("a snippet runs, and a past command is only put into the line", async () => {
      // The empty quotes vanish when the shell runs the script, so "hello" and "again" can't come
      // from the script's own text.
      await saveRecord(
        page,
        "SET_SNIPPET",
        new Snippet({ label: "Greet twice", script: "echo hel''lo\necho aga''in" }),
      );
      // "\x1b[201~" is the sequence that ends a bracketed paste. Text after it would count as
      // typed, and the command that holds it must not be offered.
      const commands = [
        { script: "echo of\necho ten", rating: 1 },
        { script: "echo of \x1b[201~", rating: 1 },
      ];
      // Five saves with a rating of 1 add up to the 5 that the wait below looks for.
      for (let count = 0; count < 5; count++)
        await saveRecord(
          page,
          "SAVE_HISTORY_COMMANDS",
          commands.map((each) => ({ ...each, completed_at: new Date(), exit_code: 0 })),
        );
      await page.waitForFunction(() => {
        const { snippets, historyCommands } = storeForUi.store.getState().entities;
        return snippets.length > 0 && historyCommands.some(({ rating }) => rating === 5);
      });
      await keyboard.type("greet");
      await untilMarked(page, "Greet");
      await untilRowsBegin(page, "Greet twice");
      await chooseRow(page, 0);
      await untilPrinted("hello");
      await untilPrinted("again");

      await keyboard.press("ArrowDown");
      await untilRowsBegin(page, "Frequent commands", "echo of\necho ten");
      assert.ok(!(await shownRows(page)).join().includes("201~"));
      await chooseRow(page, 1);
      await untilTerminalSays(page, /echo of\necho ten$/);
      // The chosen command still waits in the line, so "ths" joins its end and the second line
      // prints "tenths".
      await keyboard.type("ths\n");
      await untilPrinted("of\ntenths");

      // As in bash before 5.1, where choosing the same command would run its first line.
      await keyboard.type("bind 'set enable-bracketed-paste off'\n");
      await untilLineIs(page, "");
      await keyboard.press("ArrowDown");
      await untilRowsBegin(page, "Frequent commands");
      assert.ok(!(await shownRows(page)).join().includes("echo ten"));
      await keyboard.press("Escape");
      await untilPopupIsClosed(page);
      // Restores the setting, because the cases below use the same shell.
      await keyboard.type("bind 'set enable-bracketed-paste on'\n");
      await untilLineIs(page, "");
    });

    await t.test("a password goes only to a question that still stands", async () => {
      const identity = (label: string, password: string | null) =>
        saveRecord(
          page,
          "SET_IDENTITY",
          new Identity({ label, username: "ann", password, is_visible: true }),
        );
      // Just the first two can be offered: "without" has no password, and the carriage return in
      // the last one would act as Enter after "x".
      await identity("first", "twelve-chars");
      await identity("second", "other");
      await identity("without", null);
      await identity("with a line break", "x\rtouch y");
      await page.waitForFunction(() => storeForUi.store.getState().entities.identities.length === 4);
      // Prints what it has read, so that a case can tell which password arrived.
      const ask = () => keyboard.type('read -rs -p "Enter PASSPHRASE for key: " a; echo; echo "got:$a"\n');

      await ask();
      await untilEqual(() => shownRows(page), ["first", "second", "Add identity"]);
      await keyboard.press("ArrowDown");
      // The twelve stars match the length of "twelve-chars".
      assert.match(await descriptionOf(page).innerText(), /^Username: ann\s*Password: \*{12}$/);
      await keyboard.press("ArrowDown");
      await keyboard.press("Enter");
      await untilPrinted("got:other");

      await ask();
      // "second" has just been used and now comes first.
      await untilEqual(() => shownRows(page), ["second", "first", "Add identity"]);
      await popupOf(page)
        .getByRole("option", { name: "first" })
        .evaluate(async (row: HTMLElement) => {
          // New output makes the question outdated. Writing and clicking in one call inside the
          // page lets the click reach the row before the popup is closed.
          await [...singletonsForUi.mediatorPool.values()][0]!.terminalApi.write("\r\ntimed out");
          row.click();
        });
      await untilPopupIsClosed(page);
      // The shell's `read` is still waiting, and "got:mine" shows that nothing was entered ahead
      // of the typed word.
      await keyboard.type("mine\n");
      await untilPrinted("got:mine");
      assert.ok(!(await terminalText(page)).includes("twelve-chars"));
    });

    await t.test("a command that reads like the question gets no password", async () => {
      await keyboard.type("echo password:");
      await untilLineIs(page, "echo password:");
      // These timers fire after the two with which the detector waits for the output to rest.
      await page.evaluate(async () => {
        for (const ms of [100, 200, 100]) await new Promise((resolve) => setTimeout(resolve, ms));
      });
      // Without the wait above, a missing row could simply mean that it has yet to appear.
      assert.ok(!(await shownRows(page)).includes("Add identity"));
      await abandonLine(page);
    });

    await t.test("an identity that is added at the question is offered for it", async () => {
      await keyboard.type('read -rs -p Password: a; echo; echo "got:$a"\n');
      await popupOf(page).getByRole("option", { name: "Add identity" }).click();
      const form = page.locator("[data-right-slider] > [data-holds-keyboard]");
      await form.getByRole("textbox", { name: /Username/ }).fill("admin");
      await form.locator("input[type=password]").fill("sesame");
      await form.getByRole("button", { name: "Save" }).click();
      await form.waitFor({ state: "detached" });
      // `read` has been waiting while the form was open, so the new identity can answer the very
      // same question.
      await popupOf(page).getByRole("option", { name: "admin" }).click();
      await untilPrinted("got:sesame");
    });
  });

  await t.test("a shell that was started without integration is offered it", async (t) => {
    t.after(await openLocalShell(page, "/usr/bin/dash"));
    await untilRowsBegin(page, OFFER);
    // Choosing the offer activates autocomplete in the running shell; from then on it completes
    // file names as the other shells do, whatever their case.
    await chooseRow(page, 0);
    await untilAutocompleteIsReady(page);
    await untilLineIs(page, "");
    await keyboard.type("cat UNIQ");
    await untilMarked(page, "uniq");
    await untilRowsBegin(page, "unique-name.txt");
    await chooseRow(page, 0);
    await keyboard.press("Enter");
    await untilPrinted("its content");
  });

  await t.test("a shell that has no integration is not offered it", async (t) => {
    t.after(await openLocalShell(page, "/usr/bin/rbash"));
    // Watches from the start, so that an offer that came and went before the output would still be
    // noticed.
    const hasAppeared = await watchPopup(page);
    await keyboard.type("echo ty''ped\n");
    await untilTerminalSays(page, /^typed *$/m);
    assert.equal(await hasAppeared(), false);
  });

  // Comes last, because its Escape turns autocomplete off in the program that all these subtests
  // share.
  await t.test("the offer goes away for a user who types on, and Escape turns autocomplete off", async () => {
    const closeFirst = await openLocalShell(page, "/usr/bin/dash");
    await untilRowsBegin(page, OFFER);
    // The quotes keep "typed" out of the command's own text, so finding it means that the command
    // has run.
    await keyboard.type("echo ty''ped\n");
    await untilTerminalSays(page, "typed");
    await untilPopupIsClosed(page);
    // Typing past the offer changes no setting: the value stays 0 here, and Escape on the second
    // offer makes it 1.
    assert.equal(await disabledUntil(page), 0);
    await closeFirst();

    await openLocalShell(page, "/usr/bin/dash");
    await untilRowsBegin(page, OFFER);
    await keyboard.press("Escape");
    await untilEqual(() => disabledUntil(page), 1);
  });
});
