/*
 * Drives real terminals in Chromium against bash, tmux and vim, and judges them by what the screen
 * shows and what was sent to the program. Each test opens a page of its own with openTerminalPage,
 * makes a terminal called "a" there, and mostly acts through Playwright's keyboard and mouse.
 * Functions given to page.evaluate run in the browser, so values from the test must be passed to
 * them as arguments. Waiting goes by text in the terminal's buffer, so commands are mostly written
 * so that their output differs from the line that was typed.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { openTerminalPage } from "./tests/open-terminal-page.ts";
import type {} from "./tests/terminal-page.ts";

/**
 * Terminal "a" must exist before this is called. Skipping bashrc and fixing PS1 makes the prompt a
 * known text to wait for, and the focus at the end is what lets page.keyboard reach the terminal.
 */
const runBash = (page: Page, env: Record<string, string> = {}) =>
  page.evaluate(async (env) => {
    await terminalPage.run("a", ["/bin/bash", "--norc"], { PS1: "$ ", HISTFILE: "", ...env });
    await terminalPage.waitFor("a", "$ ");
    terminalPage.terminals.a!.focus();
  }, env);

const waitFor = (page: Page, text: string) => page.evaluate((text) => terminalPage.waitFor("a", text), text);
const textOf = (page: Page) => page.evaluate(() => terminalPage.textOf("a"));

test("a shell has the size of its container, whatever runs in it and wherever it is shown", async (t) => {
  const { page } = await openTerminalPage(t);
  // No place is given, so the text is written while the terminal is still off the page, and only
  // then is it moved into its container.
  const column = await page.evaluate(async () => {
    const terminal = await terminalPage.createTerminal("a");
    // Before it is first shown.
    await terminal.write("😀漢|");
    await terminal.moveTo(document.querySelector("#first")!);
    return terminal.terminal.buffer.active.cursorX;
  });
  // The emoji and the Chinese character take two cells each and the bar takes one: 2 + 2 + 1 = 5.
  // An emoji counted as one cell would give 4.
  assert.equal(column, 5);

  await runBash(page);
  const cell = await page.evaluate(async () => (await terminalPage.terminals.a!.getCharSize())!);
  /** Drags the container to a width, and has a command tell that the shell fits into it. */
  const fitTo = async (width: number, rowsOfTmux = 0) => {
    await page.evaluate(async (width) => {
      const place = document.querySelector<HTMLElement>("#first")!;
      // For a width of 500 the container goes through 440, 460, 480 and 500 pixels, one step per
      // animation frame, as in a drag. The last step is 0, so it ends at exactly the width asked
      // for.
      for (const missing of [60, 40, 20, 0]) {
        place.style.width = `${width - missing}px`;
        place.style.height = `${width / 2}px`;
        await new Promise(requestAnimationFrame);
      }
    }, width);
    // A false result makes Playwright ask again; once the columns match the element's width
    // divided by the cell's, the size object itself is the result.
    const fitted = await page.waitForFunction(({ width }) => {
      const { size, terminal } = terminalPage.terminals.a!;
      return size.cols === Math.floor(terminal.element!.clientWidth / width) && size;
    }, cell);
    const size = (await fitted.jsonValue()) as { rows: number; cols: number };
    // This is how stty prints a size, rows first. The status line of tmux takes a row, so with one
    // such row a terminal of 20 rows must be told as 19.
    const expected = `${size.rows - rowsOfTmux} ${size.cols}`;
    // tmux passes a new size on to its shell a moment later.
    const untilTold = rowsOfTmux > 0 ? `until [ "$(stty size)" = "${expected}" ]; do sleep 0.1; done; ` : "";
    // The typed line holds "$(stty size) fits" and not the numbers before "fits", so only the
    // command's output can end the wait below.
    await page.keyboard.type(`${untilTold}echo "$(stty size) fits"\n`);
    await waitFor(page, `${expected} fits`);
  };
  await fitTo(500);
  // The shell's process ID names the tmux socket, which keeps this server apart from others, and
  // /dev/null stands in for a configuration. The clear runs only after tmux has ended.
  await page.keyboard.type("tmux -L $$ -f /dev/null new 'exec bash --norc'; clear\n");
  await waitFor(page, "[0] 0:bash");
  await fitTo(640, 1);
  await page.keyboard.type("exit\n");
  // Looks for a line with nothing but the prompt; a plain "$ " would also be found in lines that
  // hold a typed command.
  await page.evaluate(() => terminalPage.waitFor("a", /^\$ *$/m));
  // tmux draws in the alternate buffer, so this tells that leaving it has brought the normal one
  // back.
  assert.equal(await page.evaluate(() => terminalPage.terminals.a!.bufferType), "normal");

  const isKept = await page.evaluate(async () => {
    const terminal = terminalPage.terminals.a!;
    // Both moves are begun without waiting, so the detach comes while they are still under way.
    const [first, second] = [document.createElement("div"), document.createElement("div")];
    document.body.append(first, second);
    // Only the last move counts, and detaching from an old element changes nothing.
    const moves = [terminal.moveTo(first), terminal.moveTo(second)];
    terminal.detach(first);
    await Promise.all(moves);
    return second.contains(terminal.textareaElement!);
  });
  assert.ok(isKept);
});

test("the cursor of a terminal that keeps its size is still found when its pane moves", async (t) => {
  const { page } = await openTerminalPage(t);
  const moved = await page.evaluate(async () => {
    const terminal = await terminalPage.createTerminal("a", { place: "first" });
    terminal.keepSize(200, 50);
    await terminal.write("text");
    const pane = document.querySelector<HTMLElement>("#first")!;
    const lefts: number[] = [];
    await new Promise<void>((resolve) => {
      // The first position is recorded and then the pane is shifted. The promise resolves only on
      // a different left edge, so a cursor that is not found again leaves the test waiting and
      // does not give a wrong number.
      terminal.cursorRect.subscribe((rect) => {
        if (!rect) return;
        lefts.push(rect.left);
        if (lefts.length === 1) Object.assign(pane.style, { marginLeft: "100px", width: "600px" });
        if (rect.left !== lefts[0]) resolve();
      });
    });
    return lefts.at(-1)! - lefts[0]!;
  });
  assert.equal(moved, 100);
});

test("the mouse and the backspace key reach programs as they expect them", async (t) => {
  const { page, received } = await openTerminalPage(t);
  await page.evaluate(() => terminalPage.createTerminal("a", { place: "first" }));
  await runBash(page);
  await page.keyboard.type("printf '%s\\n' one two three four >$HISTFILE.txt\n");
  await page.keyboard.type("vim -u NONE -c 'set mouse=a ruler nocompatible' $HISTFILE.txt\n");
  await waitFor(page, "1,1");
  const { x, y } = (await page.locator(".xterm-screen").boundingBox())!;
  const cell = await page.evaluate(() => terminalPage.terminals.a!.getCharSize());
  // One and a half cells across and two and a half down is the middle of the second column in the
  // third row, which vim's ruler shows as 3,2.
  await page.mouse.click(x + cell!.width * 1.5, y + cell!.height * 2.5);
  await waitFor(page, "3,2");
  await page.keyboard.type(":q\n");
  await waitFor(page, "$ ");

  // Returns what the two key presses sent. The record is emptied first, and the word "end" marks
  // where they stop; bash's complaint about that word tells that all of it has arrived.
  const sent = async (mode: "legacy" | "default") => {
    received.a = "";
    await page.evaluate((mode) => terminalPage.terminals.a!.setBackspaceMode(mode), mode);
    await page.keyboard.press("Backspace");
    await page.keyboard.press("Control+Backspace");
    await page.keyboard.type("end\n");
    await waitFor(page, "end: command not found");
    // Without this, the complaint from the first round would still be on the screen and end the
    // second round's wait too early.
    await page.evaluate(() => terminalPage.terminals.a!.clear());
    return received.a.split("end")[0];
  };
  // Here "\b" is the character with code 8 and "\x7f" is the one with code 127. The mode changes
  // Backspace alone; Control+Backspace sends code 8 in both.
  assert.equal(await sent("legacy"), "\b\b");
  assert.equal(await sent("default"), "\x7f\b");
});

test("neither typed keys nor cleared lines stay in memory", async (t) => {
  const { page } = await openTerminalPage(t);
  await page.evaluate(() => terminalPage.createTerminal("a", { place: "first" }));
  await runBash(page);
  // Enter is not pressed yet, so the hidden field is examined while the command still stands at
  // the prompt.
  await page.keyboard.type("seq 200; echo A B");
  await waitFor(page, "echo A B");
  // What the browser types into the hidden field also fills its undo history.
  assert.equal(await page.evaluate(() => terminalPage.terminals.a!.textareaElement!.value), "");
  await page.keyboard.press("Enter");
  // The line break before the text tells the output from the typed "echo A B", which has the same
  // letters.
  await waitFor(page, "\nA B");

  const lines = await page.evaluateHandle(() => {
    const { terminal } = terminalPage.terminals.a!;
    // Reaches into the emulator's internals, because its public interface does not hand out the
    // stored line objects themselves.
    const { lines } = (terminal as never as { _core: { buffer: { lines: { get(at: number): object } } } })
      ._core.buffer;
    // Both lines lie within the 200 numbers printed by seq. Weak references let the test watch
    // them without keeping them in memory itself.
    return [10, 100].map((at) => new WeakRef(lines.get(at)));
  });
  await page.evaluate(() => terminalPage.terminals.a!.clear());
  await page.requestGC();
  assert.deepEqual(await lines.evaluate((all) => all.map((line) => line.deref())), [undefined, undefined]);
  // Shows that the terminal still works after clearing; the sum keeps the typed line from
  // matching.
  await page.keyboard.type("echo still-$((1 + 1))\n");
  await waitFor(page, "still-2");
});

test("pasted text never runs by itself, and what is typed meanwhile comes after it", async (t) => {
  const { page } = await openTerminalPage(t);
  // The pasted commands would create this file, so its absence tells that none of them ran.
  const file = join(temporaryFolder(t), "was-run");
  await page.evaluate(async () => {
    const clipboard = {
      text: "",
      // The answer takes 150 ms, which leaves time for keys to be typed between the paste shortcut
      // and the arrival of the text.
      readText: () => new Promise<string>((resolve) => setTimeout(() => resolve(clipboard.text), 150)),
      writeText: async () => {},
    };
    // Kept as a global so that later calls into the page can change the text that the next paste
    // reads.
    Object.assign(globalThis, { testClipboard: clipboard });
    await terminalPage.createTerminal("a", { place: "first", clipboard });
    terminalPage.bindShortcuts();
  });
  await runBash(page);

  let pastes = 0;
  // Pastes a text, types a numbered mark such as #1 right behind the shortcut, and returns the
  // screen once the mark is there. Control+C then drops the unfinished line, so that the next
  // paste starts at a fresh prompt.
  const paste = async (text: string) => {
    const typed = `#${++pastes}`;
    await page.evaluate(
      (text) => ((globalThis as never as { testClipboard: { text: string } }).testClipboard.text = text),
      text,
    );
    await page.keyboard.press("Control+Shift+V");
    await page.keyboard.type(typed);
    await waitFor(page, typed);
    const screen = await textOf(page);
    await page.keyboard.press("Control+C");
    return screen;
  };
  const lines = await paste("touch $F\ntouch $F\ntouch $F".replaceAll("$F", file));
  // Splitting at three occurrences gives four parts, so one is taken off. Each command must be
  // shown exactly once.
  assert.equal(lines.split("touch").length - 1, 3);
  assert.match(lines, /was-run#1\s*$/);
  // The first ending closes a bracketed paste early. The second becomes that same sequence if the
  // inner one is cut out just once, and the third is the character of Control+C. After any of
  // them, the line break could run the command.
  for (const end of ["\x1b[201~", "\x1b[201\x1b[201~~", "\x03"]) await paste(`x${end}\ntouch ${file}\n`);
  assert.ok(!existsSync(file));

  // The browser's own paste goes the same way.
  await page.evaluate((file) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", `\x1b[201~\ntouch ${file}\n`);
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    terminalPage.terminals.a!.textareaElement!.dispatchEvent(event);
  }, file);
  await page.keyboard.press("Control+C");
  await page.keyboard.type("echo all $((40 + 2))\n");
  // The shell has worked through everything before this output, so a file that is absent now will
  // not appear later.
  await waitFor(page, "all 42");
  assert.ok(!existsSync(file));
});

test("files, links and the clipboard work, and failures of them only reach the log", async (t) => {
  // Handed out one per dropped file, in this order: the drop of two files takes the first two, and
  // the last drop takes the name with a line break.
  const paths = ["/tmp/plain.txt", "/tmp/it's here.txt", "/tmp/two\nlines.txt"];
  const { page, received, openedLinks, reports } = await openTerminalPage(t, {
    pathOfFile: () => paths.shift()!,
  });
  await page.evaluate(async () => {
    const terminal = await terminalPage.createTerminal("a", { place: "first" });
    terminal.setFontFamily("A font that nobody has");
    terminalPage.bindShortcuts();
  });
  await runBash(page);

  received.a = "";
  // Drops a number of empty files along with a plain text. With a count of 0 only the text is
  // left, and the exact comparison below shows that it was not sent.
  const drop = (fileCount: number) =>
    page.evaluate((fileCount) => {
      const dataTransfer = new DataTransfer();
      dataTransfer.setData("text/plain", "nothing");
      for (let index = 0; index < fileCount; index++) dataTransfer.items.add(new File([], "file"));
      document
        .querySelector(".xterm-screen")!
        .dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }));
    }, fileCount);
  await drop(0);
  await drop(2);
  await waitFor(page, "here.txt");
  // The paths arrive as one bracketed paste, separated by a space, with the quote and the space
  // inside the second name escaped by backslashes.
  assert.equal(received.a, "\x1b[200~/tmp/plain.txt /tmp/it\\'s\\ here.txt\x1b[201~");
  await page.keyboard.press("Control+C");
  // Not every shell keeps a quoted line break from running the rest, and a program marks no pastes.
  await page.keyboard.type("echo to $((6*7)); cat\n");
  await waitFor(page, "to 42");
  await drop(1);
  // The line break in the name is left out, so "two" and "lines" run together.
  await waitFor(page, "/tmp/twolines.txt");
  await page.keyboard.press("Control+C");

  // A remote program can write the clipboard, but neither clear it with malformed data nor read it.
  await page.keyboard.type(
    "printf '\\e]52;c;%s\\a' $(printf secret | base64) '///' '?'; read -t1 x; echo; echo sent\n",
  );
  await page.evaluate(() => terminalPage.waitFor("a", /^sent/m));
  // Nor does a copy without a selection.
  await page.keyboard.press("Control+Shift+C");
  assert.equal(await page.evaluate(() => navigator.clipboard.readText()), "secret");
  // The query is answered, but with no content after the last semicolon.
  assert.ok(received.a.includes("\x1b]52;c;\x07"));

  // A query's selection comes back as input, so one that is a command gets no answer.
  await page.keyboard.type("printf '\\e]52;%s;?\\a' \"touch $((6*7))\" p0; read -t1 x; echo; echo asked\n");
  await page.evaluate(() => terminalPage.waitFor("a", /^asked/m));
  // The shell turns the sum into 42, so "touch 42" could not have come from the typed line, only
  // from an answer to the query.
  assert.deepEqual([received.a.includes("touch 42"), received.a.includes("\x1b]52;p0;\x07")], [false, true]);

  await page.keyboard.type("clear; echo https://example.com/path\n");
  await page.evaluate(() => terminalPage.waitFor("a", /^https/m));
  const { x, y } = (await page.locator(".xterm-screen").boundingBox())!;
  await page.mouse.move(x + 30, y + 8);
  await page.mouse.click(x + 31, y + 8);
  await page.keyboard.down("Control");
  await page.mouse.click(x + 32, y + 8);
  await page.keyboard.up("Control");
  await page.keyboard.type("echo clicked\n");
  await page.evaluate(() => terminalPage.waitFor("a", /^clicked/m));
  // Neither moving over the link nor the plain click opens it. The single entry comes from the
  // click with Control held down.
  assert.deepEqual(openedLinks, ["https://example.com/path"]);

  await page.evaluate(() => {
    // With a line selected the copy really has something to write, and so meets the clipboard that
    // now refuses.
    terminalPage.terminals.a!.terminal.selectLines(0, 0);
    navigator.clipboard.writeText = () => Promise.reject(new Error("refused"));
  });
  await page.keyboard.press("Control+Shift+C");
  await page.keyboard.type("echo still $((40 + 2))\n");
  await waitFor(page, "still 42");
  assert.deepEqual(reports, []);
});

test("with pasting by right click, a selection is copied, but not what a search finds", async (t) => {
  const { page } = await openTerminalPage(t);
  const copied = await page.evaluate(async () => {
    const copied: string[] = [];
    const clipboard = {
      readText: async () => "",
      writeText: async (text: string) => void copied.push(text),
    };
    const terminal = await terminalPage.createTerminal("a", { place: "first", clipboard });
    terminal.setRightClickToPaste(true);
    await terminal.write("one two");
    // The search comes first; had its match been copied, "two" would stand in the list before
    // "one".
    terminal.findPrev("two");
    terminal.focus();
    terminal.terminal.select(0, 0, 3);
    // As a double click behind the text does.
    terminal.terminal.select(20, 0, 10);
    return copied;
  });
  assert.deepEqual(copied, ["one"]);
});
