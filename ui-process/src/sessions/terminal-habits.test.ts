import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { startLinkedSession } from "#testing/linked-session.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { startProgram } from "#testing/program.ts";
import { dropSessions } from "#testing/sshd.ts";
import {
  runInTerminal,
  untilConnected,
  untilTerminalSays,
  untilUserIsKnown,
} from "#testing/terminal-tabs.ts";

/** The emulator of the terminal on the screen. */
const shownEmulator = (page: Page) =>
  page.evaluateHandle(
    () =>
      [...singletonsForUi.mediatorPool.values()]
        .map(({ terminalApi }) => terminalApi.terminal)
        .find(({ element }) => element?.checkVisibility())!,
  );

/** Types "aé", Backspace and "b" where the system edits the line, not the shell. Gives the bytes that arrive. */
async function eraseAccentedLetter(page: Page): Promise<string> {
  await page.keyboard.type(
    `echo "waiting $((6*7))"; read line; echo "got$(printf %s "$line" | od -An -tx1)."\n`,
  );
  await untilTerminalSays(page, "waiting 42");
  await page.keyboard.type("aé");
  await page.keyboard.press("Backspace");
  await page.keyboard.type("b\n");
  const bytes = /^got (.*)\.$/m;
  return bytes.exec(await untilTerminalSays(page, bytes))![1]!;
}

test("a remote terminal behaves as one of `ssh` does", needsRoot("to make a user"), async (t) => {
  const { sshd, page } = await startLinkedSession(t);
  const emulator = await shownEmulator(page);

  await t.test("keywords keep their colour where the program has chosen the background", async () => {
    await runInTerminal(page, String.raw`printf '\e[97;41mERROR\e[0m \e[7mERROR\e[0m ERROR\n'`);
    const recolored = await page.waitForFunction((terminal) => {
      const { active } = terminal.buffer;
      for (let row = 0; row < active.length; row++) {
        const line = active.getLine(row)!;
        if (line.translateToString(true) !== "ERROR ERROR ERROR") continue;
        const words = [0, 6, 12].map((column) => line.getCell(column)!.isFgRGB());
        return words[2] && words;
      }
    }, emulator);
    assert.deepEqual(await recolored.jsonValue(), [false, false, true]);
  });

  await t.test("Backspace removes a whole character", async () => {
    assert.equal(await eraseAccentedLetter(page), "61 62");
  });

  await t.test("Edit > Select All selects the terminal's text", async () => {
    await page.getByRole("button", { name: "Menu", exact: true }).click();
    await page.getByRole("menuitem", { name: "Edit" }).click();
    await page.getByRole("menuitem", { name: "Select All" }).click();
    await page.waitForFunction((terminal) => terminal.getSelection().includes("waiting 42"), emulator);
  });

  await t.test("what a program has switched on is off once its connection has dropped", async () => {
    await page.keyboard.type(`${String.raw`printf '\e[?1049h\e[?1h\e=\e[?2004h\e[?1004h'; sleep 600`}\n`);
    await page.waitForFunction((terminal) => terminal.modes.sendFocusMode, emulator);
    // Read before the next session can switch anything on.
    const modesAfterDrop = await emulator.evaluateHandle((terminal) => ({
      read: new Promise((resolve) => terminal.buffer.onBufferChange(() => resolve(terminal.modes))),
    }));
    await dropSessions(sshd);
    assert.partialDeepStrictEqual(await modesAfterDrop.evaluate(({ read }) => read), {
      sendFocusMode: false,
      applicationCursorKeysMode: false,
      applicationKeypadMode: false,
      bracketedPasteMode: false,
    });
  });
});

test("local terminals are the user's own", async (t) => {
  const env = {
    LANG: undefined,
    LC_ALL: undefined,
    LANGUAGE: undefined,
    NODE_ENV: "the user's",
    LC_MESSAGES: "xh_ZA",
  };
  const program = await startProgram(t, { env });
  const page = await program.window(3);
  await untilUserIsKnown(page);
  await page.keyboard.press("Control+L");
  await untilConnected(page);

  await t.test("the shell has the user's variables, and a locale that is installed", async () => {
    assert.equal(
      await runInTerminal(page, 'echo "$NODE_ENV, $LANG, $NODE_COMPILE_CACHE."'),
      "the user's, C.UTF-8, .",
    );
  });

  await t.test("Backspace removes a whole character", async () => {
    assert.equal(await eraseAccentedLetter(page), "61 62");
  });

  await t.test("a link says how and where it opens, and looks like one only with that key held", async () => {
    const links = ["https://one.example/", "https://two.example/"];
    const marked = String.raw`printf '%s \e]8;;https://three.example/\a%s\e]8;;\a\n'`;
    await runInTerminal(page, `${marked} ${links.join(" ")}`);
    const emulator = await shownEmulator(page);
    const pointAt = async (link: string) => {
      const point = await emulator.evaluate(({ buffer, cols, rows, element }, link) => {
        const lines = Array.from({ length: rows }, (_, row) =>
          buffer.active.getLine(buffer.active.viewportY + row)!.translateToString(),
        );
        const row = lines.findIndex((line) => line.startsWith("https"));
        const { x, y, width, height } = element!.querySelector(".xterm-screen")!.getBoundingClientRect();
        return {
          x: x + ((lines[row]!.indexOf(link) + 3) * width) / cols,
          y: y + ((row + 0.5) * height) / rows,
        };
      }, link);
      await page.mouse.move(point.x, point.y, { steps: 2 });
      return (cursor: string) =>
        page.waitForFunction(
          ({ point: { x, y }, cursor }) =>
            getComputedStyle(document.elementFromPoint(x, y)!).cursor === cursor,
          { point, cursor },
        );
    };
    const untilPointerIs = await pointAt(links[0]!);
    await page.getByText("Ctrl + Click to open the link").waitFor();
    await untilPointerIs("text");
    await page.keyboard.down("Control");
    await untilPointerIs("pointer");
    const untilNextIs = await pointAt(links[1]!);
    await untilNextIs("text");
    // As a key that is held repeats itself.
    await page.keyboard.down("Control");
    await untilNextIs("pointer");
    const click = async () => {
      await page.mouse.down();
      await page.mouse.up();
    };
    // The second click of a double click may come before the question is drawn, or after.
    await click();
    await click();
    await page.getByText("three.example", { exact: true }).waitFor();
    await click();
    await page.keyboard.up("Control");
    const opened = page.context().waitForEvent("page");
    await page.getByRole("button", { name: "Open link" }).click();
    await (await opened).close();
    await untilNextIs("text");
  });

  await t.test(
    "a snippet for all tabs runs once in each, also inside tmux, but not in a pager, an editor or behind a begun line there, nor in somebody else's terminal or a replay",
    async () => {
      await page.keyboard.type("less /etc/services\n");
      await page.waitForFunction(
        () => singletonsForUi.mediatorPool.values().next().value?.terminalApi.bufferType === "alternate",
      );
      for (const count of [2, 3, 4, 5, 6, 7, 8]) {
        await page.keyboard.press("Control+L");
        await page.waitForFunction(
          (count) => storeForUi.store.getState().terminals.tabs.length === count,
          count,
        );
        await untilConnected(page);
      }
      const { told, sent } = await page.evaluate(async () => {
        const mediators = [...singletonsForUi.mediatorPool.values()];
        await Promise.all(mediators.slice(1).map(({ prompt }) => prompt.untilFree()));
        const { terminalApi, prompt } = mediators[3]!;
        terminalApi.type("rm -r old");
        while (prompt.isLineEmpty) await new Promise((resolve) => setTimeout(resolve, 50));
        // Mosh shows an editor like this.
        const editor = "printf '\\33[2J\\33[?2004h\\33[9Hnotes.txt\\33[H'; sleep 600";
        const inTmux = (command: string) =>
          `tmux -L $$ -f /dev/null new "${command}" \\; set destroy-unattached on`;
        for (const [index, command] of [editor, inTmux(editor), inTmux("bash --norc")].entries()) {
          const { id, terminalApi, prompt } = mediators[4 + index]!;
          terminalApi.type(`${command}\r`);
          await prompt.untilFree();
          while (storeForUi.store.getState().terminals.all[id]?.activeCommand?.command !== command)
            await new Promise((resolve) => setTimeout(resolve, 50));
        }
        for (const [index, protocol] of (["stream", "session-log"] as const).entries()) {
          const mediator = mediators[index + 1]!;
          mediator.setCurrentConnection(mediator.currentConnection!.clone({ protocol }));
        }
        const sent = mediators.map(() => "");
        for (const [index, { multiplayerShellBridge: bridge }] of mediators.entries()) {
          const send = bridge.processTerminalData.bind(bridge);
          bridge.processTerminalData = (text) => {
            sent[index] += String(text);
            return send(text);
          };
        }
        const told: string[] = [];
        const take = { "@@redux-saga/IO": true, combinator: false, type: "TAKE", payload: { pattern: "*" } };
        const animation = storeForUi.runner.run(function* () {
          while (told.length < 2) {
            const { type } = (yield take) as { type: string };
            if (type.endsWith("SNIPPET_RUN_ANIMATION")) told.push(type);
          }
        });
        const payload = { script: "echo ran $((6*7))" };
        storeForUi.store.dispatch({
          type: "RUN_SNIPPET_IN_ACTIVE_TERMINALS",
          payload,
          meta: { scope: "local" },
        });
        await Promise.race([animation.toPromise(), new Promise((resolve) => setTimeout(resolve, 60_000))]);
        return { told, sent };
      });
      const line = "echo ran $((6*7))\r";
      assert.deepEqual(
        sent.map((text) => text.replace(/\p{Cc}\[20[01]~/gu, "")),
        ["", "", "", "", "", "", line, line],
      );
      const titles = await page.evaluate(() =>
        Object.values(storeForUi.store.getState().terminals.all).map(({ title }) => title),
      );
      const leftOut = [0, 3, 4, 5].map((index) => titles[index]);
      await page.getByText(`No empty prompt: ${leftOut.join(", ")}`).waitFor();
      assert.deepEqual(told, ["ACTIVATE_SNIPPET_RUN_ANIMATION", "HIDE_SNIPPET_RUN_ANIMATION"]);
      await untilTerminalSays(page, "ran 42");
    },
  );
});
