import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { openTerminalPage } from "./tests/open-terminal-page.ts";
import type {} from "./tests/terminal-page.ts";

test("a flood of output is received completely, while keys are still sent", async (t) => {
  const { page } = await openTerminalPage(t);
  const flood = page.evaluate(async () => {
    const terminal = await terminalPage.createTerminal("a", { place: "first" });
    terminal.focus();
    const sent: { text: string; megabytesLeft: number }[] = [];
    let megabytesLeft = 100;
    terminal.onData.subscribe((text) => sent.push({ text, megabytesLeft }));
    document.body.dataset.flood = "true";
    const line = "\x1b[32mdrwxr-xr-x\x1b[0m  5 root root  4096 \x1b[1;34msome-folder\x1b[0m\r\n";
    const megabyte = line.repeat(Math.ceil(1_000_000 / line.length));
    const writes = Array.from({ length: megabytesLeft }, () =>
      terminal.write(megabyte).then(() => {
        megabytesLeft -= 1;
      }),
    );
    await Promise.all([...writes, terminal.write("the last line")]);
    const { active } = terminal.terminal.buffer;
    return { sent, last: active.getLine(active.baseY + active.cursorY)!.translateToString(true) };
  });
  await page.waitForSelector("[data-flood]");
  await page.keyboard.press("k");
  const { sent, last } = await flood;
  assert.equal(last, "the last line");
  assert.equal(sent[0]?.text, "k");
  assert.ok(sent[0].megabytesLeft > 50, `${sent[0].megabytesLeft} MB were left`);
});

test("a flood is drawn less often than the page, and its end at once", async (t) => {
  const { page } = await openTerminalPage(t);
  const { drawings, duration, shown } = await page.evaluate(async () => {
    const terminal = await terminalPage.createTerminal("a", { place: "first" });
    let drawings = 0;
    terminal.terminal.onRender(() => {
      drawings += 1;
    });
    const start = performance.now();
    await Promise.all([terminal.write("some text\r\n".repeat(1_000_000)), terminal.write("the last line")]);
    const duration = performance.now() - start;
    // The first frame may have been under way.
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
    return { drawings, duration, shown: document.querySelector(".xterm-rows")!.textContent };
  });
  assert.ok(drawings < duration / 30 + 3, `${drawings} times in ${duration} ms`);
  assert.match(shown, /the last line/);
});

test("no printed sequence occupies the window, however often it asks for a step", async (t) => {
  const { page } = await openTerminalPage(t);
  const most = 2 ** 31 - 1;
  const accents = "\u0301".repeat(1_000_000);
  const cases: [text: string, firstRow: string][] = [
    [`up\x1b[${most}S\x1b[Hend`, "end"],
    [`down\x1b[${most}T\x1b[Hend`, "end"],
    [`inserted\x1b[${most}L\x1b[Hend`, "end"],
    [`deleted\x1b[${most}M\x1b[Hend`, "end"],
    [`a\x1b[${most}I\x1b[Hend`, "end"],
    [`a\x1b[${most}Z\x1b[Hend`, "end"],
    [`a\x1b[${most}b\x1b[H\x1b[Kend`, "end"],
    [`a${accents}b`, `a${accents.slice(0, 31)}b`],
    [`\x1b]4;${"1;#ff0000;".repeat(100_000)}\x07end`, "end"],
    [`\x1b]104;${"1;".repeat(100_000)}\x07end`, "end"],
    // What programs really ask for stays as it is.
    ["one\r\ntwo\r\nthree\x1b[2S", "three"],
    ["a\x1b[4b\x1b[2Ib", `aaaaa${" ".repeat(11)}b`],
    [
      "\u{1f3f4}\u{e0067}\u{e0062}\u{e0073}\u{e0063}\u{e0074}\u{e007f}",
      "\u{1f3f4}\u{e0067}\u{e0062}\u{e0073}\u{e0063}\u{e0074}\u{e007f}",
    ],
  ];
  const rows = await page.evaluate(
    async (texts) => {
      const terminal = await terminalPage.createTerminal("a", { place: "first" });
      const rows: string[] = [];
      for (const text of texts) {
        await terminal.write(`\x1bc${text}`);
        await new Promise(requestAnimationFrame);
        const { active } = terminal.terminal.buffer;
        rows.push(active.getLine(active.baseY)!.translateToString(true));
      }
      return rows;
    },
    cases.map(([text]) => text),
  );
  assert.deepEqual(
    rows,
    cases.map(([, row]) => row),
  );
});

test("a terminal goes on after it has failed over a piece of its output", async (t) => {
  const { page } = await openTerminalPage(t);
  const rows = await page.evaluate(async () => {
    const terminal = await terminalPage.createTerminal("a", { place: "first" });
    terminal.terminal.parser.registerOscHandler(7000, () => {
      throw new Error("A sequence that cannot be shown");
    });
    const isOver = await Promise.race([
      terminal.write("before\x1b]7000;\x07lost").then(() => terminal.write("\r\nafter")),
      new Promise((resolve) => setTimeout(resolve, 10_000, "nothing more")),
    ]);
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
    const shown = [...document.querySelectorAll(".xterm-rows > div")].map((row) => row.textContent!.trim());
    return [isOver, ...shown.slice(0, 2)];
  });
  assert.deepEqual(rows, [undefined, "before", "after"]);
});

test("a serialized screen has the cursor and the background of the one that it copies", async (t) => {
  const { page } = await openTerminalPage(t);
  const [screen, copy] = await page.evaluate(async () => {
    const terminal = await terminalPage.createTerminal("a");
    const { cols, rows } = terminal.size;
    await terminal.write(`\x1b[?1049h$ \x1b[${rows}H${"=".repeat(cols)}\x1b[1;3H\x1b[44m`);
    const read = ({ buffer: { active } }: typeof terminal.terminal) => {
      const background = active.getLine(1)!.getCell(0)!.getBgColor();
      return { cursor: [active.cursorX, active.cursorY], background };
    };
    const other = await terminalPage.createTerminal("b");
    await other.write(terminal.serialize(0) + terminalPage.serializeHiddenModes(terminal.terminal));
    return [read(terminal.terminal), read(other.terminal)];
  });
  assert.deepEqual(copy, screen);
});

test("a text that fills the screen again and again still lets the window answer", async (t) => {
  const { page } = await openTerminalPage(t);
  const answers = await page.evaluate(async () => {
    const terminal = await terminalPage.createTerminal("a", { place: "first" });
    let answers = 0;
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      answers += 1;
      port2.postMessage("");
    };
    port2.postMessage("");
    const start = answers;
    await terminal.write("a\x1b[9999b".repeat(6000));
    port1.close();
    return answers - start;
  });
  assert.ok(answers > 10, `${answers} times`);
});

test("colours that a program sets one after the other are drawn together", async (t) => {
  const { page } = await openTerminalPage(t);
  const drawings = await page.evaluate(async () => {
    const { terminal } = await terminalPage.createTerminal("a", { place: "first" });
    let drawings = 0;
    new MutationObserver((changes) => {
      drawings += changes.filter(({ target }) => target.nodeName === "STYLE").length;
    }).observe(terminal.element!, { subtree: true, childList: true });
    const colors = Array.from(
      { length: 1000 },
      (_, index) => `\x1b]4;1;#12${String(index).padStart(4, "0")}\x07`,
    );
    await new Promise<void>((resolve) => terminal.write(`${colors.join("")}\x1b[31mred`, resolve));
    const isShown = () =>
      [...terminal.element!.querySelectorAll("span")].some(
        (each) => each.textContent === "red" && getComputedStyle(each).color === "rgb(18, 9, 153)",
      );
    while (!isShown()) await new Promise(requestAnimationFrame);
    return drawings;
  });
  assert.ok(drawings < 500, `${drawings} times`);
});

test("a long listing with links scrolls freely, and its links lead to their places", async (t) => {
  const { page } = await openTerminalPage(t);
  const followed = await page.evaluate(async () => {
    const terminal = await terminalPage.createTerminal("a", { place: "first" });
    const link = (row: number) => `\x1b]8;;https://example.com/${row}\x07row ${row}\x1b]8;;\x07\r\n`;
    await terminal.write(Array.from({ length: 1000 }, (_, row) => link(row)).join(""));
    terminal.onLinkActivate.subscribe((address) => {
      document.body.dataset.opened = address;
    });
    return terminal.terminal.markers.length;
  });
  assert.equal(followed, 0, "each marker takes time for every further line");
  const { x, y } = (await page.locator(".xterm-screen").boundingBox())!;
  await page.mouse.move(x + 30, y + 8);
  await page.keyboard.down("Control");
  await page.mouse.click(x + 31, y + 8);
  const [opened, row] = await page.evaluate(() => {
    const { active } = terminalPage.terminals.a!.terminal.buffer;
    return [document.body.dataset.opened, active.getLine(active.viewportY)!.translateToString(true)];
  });
  assert.equal(opened, `https://example.com/${row!.slice("row ".length)}`);
});

test("only a link to a website looks like one", async (t) => {
  const { page } = await openTerminalPage(t);
  const areUnderlined = await page.evaluate(async () => {
    const { terminal } = await terminalPage.createTerminal("a", { place: "first" });
    const addresses = ["HTTPS://example.com/", "http://example.com/", "file://host/etc/hosts", "man:ls(1)"];
    const links = addresses.map((address) => `\x1b]8;;${address}\x07a\x1b]8;;\x07`);
    await new Promise<void>((resolve) => terminal.write(links.join(""), resolve));
    const line = terminal.buffer.active.getLine(0)!;
    return addresses.map((_, column) => line.getCell(column)!.isUnderline() !== 0);
  });
  assert.deepEqual(areUnderlined, [true, true, false, false]);
});

test("a terminal that comes back in a lower place still follows its output, unless it is scrolled up", async (t) => {
  const { page } = await openTerminalPage(t);
  const linesBelow = await page.evaluate(async () => {
    const terminal = await terminalPage.createTerminal("a", { place: "first" });
    const place = document.getElementById("first")!;
    const { active } = terminal.terminal.buffer;
    const nextFrames = async () => {
      for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
    };
    const comeBackIn = async (height: number) => {
      terminal.setVisibility(false);
      place.style.display = "none";
      await nextFrames();
      place.style.height = `${height}px`;
      place.style.display = "";
      terminal.setVisibility(true);
      await nextFrames();
      await terminal.write("more\r\n".repeat(3));
      return active.baseY - active.viewportY;
    };
    await terminal.write("some text\r\n".repeat(200));
    const followed = [await comeBackIn(200), await comeBackIn(400), await comeBackIn(100)];
    terminal.terminal.scrollLines(-50);
    return [...followed, await comeBackIn(80)];
  });
  assert.deepEqual(linesBelow.slice(0, 3), [0, 0, 0]);
  assert.ok(linesBelow[3]! >= 50, `${linesBelow[3]} lines`);
});

test("50,000 rows can be searched, and have their keywords coloured", async (t) => {
  const { page } = await openTerminalPage(t);
  const result = await page.evaluate(async () => {
    const terminal = await terminalPage.createTerminal("a", { place: "first", scheme: "ocean" });
    terminal.setScrollback(50_000);
    const rows = Array.from({ length: 49_000 }, (_, row) => `row ${row} 漢 ERROR at 10.0.0.7, ok.`);
    await terminal.write(rows.join("\r\n"));
    const matches = [terminal.findPrev("row 77 "), terminal.findPrev("row 7"), terminal.findNext("row 77 ")];
    const selected = terminal.terminal.getSelectionPosition()!.start.y;
    terminal.clearSelection();
    terminal.scrollToBottom();

    const { active } = terminal.terminal.buffer;
    const colorsOf = (line: number) => {
      const cells = Array.from({ length: 36 }, (_, column) => active.getLine(line)!.getCell(column)!);
      const colored = cells.filter((cell) => cell.isFgRGB());
      return Object.entries(Object.groupBy(colored, (cell) => cell.getFgColor().toString(16))).map(
        ([color, group]) => [color, group!.map((cell) => cell.getChars()).join("")],
      );
    };
    while (colorsOf(48_998).length === 0) await new Promise((resolve) => setTimeout(resolve, 20));
    return { matches, selected, first: colorsOf(0), last: colorsOf(48_998) };
  });
  assert.deepEqual(result.matches, [true, true, true]);
  assert.equal(result.selected, 77);
  const colors = [
    ["ff7679", "ERROR"],
    ["ff82eb", "10.0.0.7"],
    ["6cffb3", "ok"],
  ];
  assert.deepEqual(new Map(result.first as never), new Map(colors as never));
  assert.deepEqual(result.last, result.first);
});

test("the wheel turns the pages of a pager also after the terminal has become lower", async (t) => {
  const { page } = await openTerminalPage(t);
  await page.evaluate(async () => {
    const terminal = await terminalPage.createTerminal("a", { place: "first" });
    terminal.autoFitAddon.disable();
    terminal.resize(80, 40);
    terminal.resize(80, 20);
    await terminal.write(`\x1b[?1049h${"line\r\n".repeat(60)}`);
    terminal.onData.subscribe((text) => {
      document.body.dataset.sent = text;
    });
  });
  await page.locator("#first").hover({ position: { x: 100, y: 100 } });
  await page.mouse.wheel(0, -100);
  await page.waitForSelector('[data-sent^="\x1b[A"]', { state: "attached" });
});

test("a line that fills thousands of rows can be searched both ways", async (t) => {
  const { page } = await openTerminalPage(t);
  const found = await page.evaluate(async () => {
    const terminal = await terminalPage.createTerminal("a", { place: "first" });
    terminal.setScrollback(20_000);
    terminal.autoFitAddon.disable();
    terminal.resize(80, 24);
    const filler = "x".repeat(1_000_000);
    const texts: [string, string][] = [
      ["whole", `before\r\n${filler}needle${filler.slice(0, 500_000)}needle\r\nafter`],
      ["without its beginning", `${filler}${filler}needle${filler.slice(0, 500_000)}needle\r\nafter`],
    ];
    const found: Record<string, unknown[]> = {};
    for (const [name, text] of texts) {
      await terminal.write(`\x1bc${text}`);
      const steps = ["findPrev", "findPrev", "findNext", "findNext", "findPrev"] as const;
      const rows = steps.map((step) => {
        if (!terminal[step]("needle")) return "none";
        const { start } = terminal.terminal.getSelectionPosition()!;
        return terminal.terminal.buffer.active.length - start.y;
      });
      found[name] = [...rows, terminal.findNext("missing"), terminal.findPrev("missing")];
    }
    return found;
  });
  const [last, first] = [2, 6252];
  const expected = [last, first, last, first, last, false, false];
  assert.deepEqual(found, { whole: expected, "without its beginning": expected });
});

test("a selection that was cleared stays away when the terminal's size changes", async (t) => {
  const { page } = await openTerminalPage(t);
  const marks = await page.evaluate(async () => {
    const terminal = await terminalPage.createTerminal("a", { place: "first" });
    const countMarks = async () => {
      for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
      return document.querySelectorAll(".xterm-selection div").length;
    };
    await terminal.write("some text");
    terminal.selectAll();
    const selected = await countMarks();
    terminal.clearSelection();
    const cleared = await countMarks();
    terminal.terminal.resize(40, 10);
    return { isSelected: selected > 0, cleared, resized: await countMarks() };
  });
  assert.deepEqual(marks, { isSelected: true, cleared: 0, resized: 0 });
});

test("a selection stays on its text when the terminal's width changes, or is cleared", async (t) => {
  const { page } = await openTerminalPage(t);
  const selections = await page.evaluate(async () => {
    const terminal = await terminalPage.createTerminal("a", { place: "first" });
    terminal.resize(80, 24);
    await terminal.write(`first\r\n${"long ".repeat(30)}\r\nsecond\r\nthird`);
    const selectAndResize = (line: number) => {
      terminal.resize(80, 24);
      terminal.terminal.select(0, line, 5);
      terminal.resize(200, 24);
      return terminal.terminal.getSelection();
    };
    return [selectAndResize(0), selectAndResize(3)];
  });
  assert.deepEqual(selections, ["first", ""]);
});

test("a log shows nothing of a remote shell's set-up, even if it was recorded in a narrow terminal", async (t) => {
  const { page } = await openTerminalPage(t);
  const text = await page.evaluate(async () => {
    const terminal = await terminalPage.createTerminal("a", { place: "first" });
    terminal.resize(100, 24);
    terminal.setUpHookToCleanUpIntegrationShellCommandFromViewport({ isReplay: true });
    const report = (text: string) => `\x1b]4545;${text}\x07`;
    const recorded = [
      "Welcome\r\n",
      // In 80 columns, bash goes on in the next row here.
      "somebody@host:~$  printf '\\033[?1049h';[[ $(builtin history 1) =~ ([0-9]+).*\\?10",
      `4\r49h ]]&&builtin history -d \${BASH_REMATCH[1]}\r\n\x1b[?1049h`,
      report(`CommandStarted;${btoa("printf '\\033[?1049l'")}`),
      `\x1b[?1049l${report("CommandExited;0")}`,
      `${report("ShellPromptBegins")}somebody@host:~$ ${report("ShellPromptEnds")}`,
    ];
    await terminal.write(recorded.join(""));
    return terminalPage.textOf("a").trim();
  });
  assert.equal(text, "Welcome\nsomebody@host:~$");
});

/** How many colours a terminal shows: a blank one has only its background. */
async function countColors(page: Page): Promise<number> {
  const picture = (await page.locator("#first").screenshot()).toString("base64");
  return page.evaluate(async (picture) => {
    const bytes = Uint8Array.from(atob(picture), (character) => character.charCodeAt(0));
    const image = await createImageBitmap(new Blob([bytes]));
    const context = new OffscreenCanvas(image.width, image.height).getContext("2d")!;
    context.drawImage(image, 0, 0);
    return new Set(new Uint32Array(context.getImageData(0, 0, image.width, image.height).data.buffer)).size;
  }, picture);
}

test("terminals share the graphics card, and keep working without it", async (t) => {
  const { page } = await openTerminalPage(t, { pretendGpu: true });
  const show = (index: number) =>
    page.evaluate(async (index) => {
      const place = document.querySelector<HTMLElement>("#first")!;
      const id = `terminal ${index}`;
      for (const other of Object.values(terminalPage.terminals)) other.detach();
      const terminal = terminalPage.terminals[id] ?? (await terminalPage.createTerminal(id));
      await terminal.moveTo(place);
      await terminal.write(`Terminal ${index}\r\n`);
      await new Promise((resolve) => terminal.terminal.onRender(resolve));
      await new Promise(requestAnimationFrame);
      return place.querySelector("canvas")?.getContext("webgl2") !== undefined;
    }, index);

  for (let index = 0; index < 20; index++) {
    assert.ok(await show(index));
    assert.ok((await countColors(page)) > 2, `terminal ${index} is blank`);
  }
  await show(0);
  const usesGpu = await page.evaluate(async () => {
    const contexts = [...document.querySelectorAll("canvas")].map((canvas) => canvas.getContext("webgl2"));
    const context = contexts.find((each) => each !== null)!;
    context.getExtension("WEBGL_lose_context")!.loseContext();
    const { terminal } = terminalPage.terminals["terminal 0"]!;
    await new Promise((resolve) => terminal.onRender(resolve));
    return document.querySelectorAll("canvas").length > 0;
  });
  assert.equal(usesGpu, false);
  assert.ok((await countColors(page)) > 2);
});
