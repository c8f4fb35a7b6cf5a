// Compares the terminal widget, with keyword highlighting, to the bare emulator drawing the same output.
import { spawnSync } from "node:child_process";
import { chromium } from "playwright-core";
import { useTestEnvironment } from "#testing/environment.ts";
import { serveTerminalPage } from "../ui-process/src/terminal/tests/serve-terminal-page.ts";
import type {} from "../ui-process/src/terminal/tests/terminal-page.ts";
import { judge } from "./support/judge.ts";

const MEGABYTES = 20;
const ROUNDS = 9;

type Kind = "widget" | "bare";

interface Run {
  bytesPerSecond: number;
  framesPerSecond: number;
  longestPauseMs: number;
}

interface Screen {
  write(text: string): Promise<void>;
  dispose(): void;
}

declare global {
  var listing: string;
  var openScreen: (kind: Kind, scrollback: number) => Promise<Screen>;
  /** Runs the work and reports how the page performed meanwhile. */
  var watchPage: (work: () => Promise<void>) => Promise<{ seconds: number; frames: number; pause: number }>;
}

const cleanUps: (() => unknown)[] = [];
const environment = useTestEnvironment({ after: (cleanUp) => void cleanUps.push(cleanUp as () => unknown) });
const served = await serveTerminalPage(environment);
const browser = await chromium.launch({
  executablePath: "/usr/bin/chromium",
  args: ["--disable-quic"],
  ignoreDefaultArgs: ["--enable-unsafe-swiftshader"],
});

try {
  const page = await browser.newPage({ viewport: { width: 1000, height: 700 } });
  page.on("pageerror", (error) => console.error(error));
  await page.goto(served.address);
  await page.waitForSelector("[data-ready]");
  const { stdout } = spawnSync("ls", ["-lR", "--color=always", "/usr/lib", "/usr/share"], {
    encoding: "utf8",
    maxBuffer: 2 ** 30,
  });
  const listing = stdout.slice(0, 2_000_000).replaceAll("\n", "\r\n");
  await page.evaluate((text) => {
    globalThis.listing = text;
    globalThis.openScreen = openScreen;
    globalThis.watchPage = watchPage;

    async function openScreen(kind: Kind, scrollback: number): Promise<Screen> {
      const place = document.querySelector<HTMLElement>("#first")!;
      if (kind === "widget") {
        const widget = await terminalPage.createTerminal(crypto.randomUUID(), { place: "first" });
        widget.setScrollback(scrollback);
        return {
          write: (text) => widget.write(text),
          dispose() {
            widget.dispose();
            delete terminalPage.terminals[widget.id];
          },
        };
      }
      const bare = new terminalPage.emulator.Terminal({
        fontFamily: '"Source Code Pro", monospace',
        fontSize: 14,
        cols: 98,
        rows: 25,
        scrollback,
      });
      bare.open(place);
      let ahead = 0;
      return {
        write: async (text) => {
          ahead += text.length;
          const written = new Promise<void>((resolve) =>
            bare.write(text, () => {
              ahead -= text.length;
              resolve();
            }),
          );
          if (ahead > 1_000_000) await written;
        },
        dispose: () => bare.dispose(),
      };
    }

    async function watchPage(work: () => Promise<void>) {
      const start = performance.now();
      let [frames, pause, last, isOver] = [0, 0, start, false];
      const tick = (now: number) => {
        if (isOver) return;
        frames += 1;
        pause = Math.max(pause, now - last);
        last = now;
        requestAnimationFrame(tick);
      };
      requestAnimationFrame(tick);
      await work();
      isOver = true;
      return { seconds: (performance.now() - start) / 1000, frames, pause };
    }
  }, listing);

  const draw = (kind: Kind) =>
    page.evaluate(
      async ({ kind, megabytes }): Promise<Run> => {
        const screen = await openScreen(kind, 10_000);
        const { seconds, frames, pause } = await watchPage(async () => {
          let waiting: Promise<void>[] = [];
          for (let written = 0; written < megabytes * 1_000_000; written += 64_000) {
            const from = written % (listing.length - 64_000);
            waiting.push(screen.write(listing.slice(from, from + 64_000)));
            if (waiting.length < 16) continue;
            await Promise.all(waiting);
            waiting = [];
          }
          await Promise.all(waiting);
        });
        screen.dispose();
        const bytesPerSecond = (megabytes * 1_000_000) / seconds;
        return { bytesPerSecond, framesPerSecond: frames / seconds, longestPauseMs: pause };
      },
      { kind, megabytes: MEGABYTES },
    );

  /** How long the page freezes after 50,000 rows have arrived and wait to be highlighted. */
  const pauseAfterFlood = (kind: Kind) =>
    page.evaluate(async (kind) => {
      const screen = await openScreen(kind, 50_000);
      const lines = listing.split("\r\n").slice(0, 10_000);
      const rows = Array.from({ length: 50_000 }, (_, row) => `${lines[row % lines.length]} error`);
      const text = rows.join("\r\n");
      for (let from = 0; from < text.length; from += 64_000) {
        await screen.write(text.slice(from, from + 64_000));
      }
      await new Promise(requestAnimationFrame);
      const { pause } = await watchPage(() => new Promise((resolve) => setTimeout(resolve, 3000)));
      screen.dispose();
      return pause;
    }, kind);

  const session = await page.context().newCDPSession(page);
  const memory = async () => {
    await session.send("HeapProfiler.collectGarbage");
    const usage = (await session.send("Runtime.getHeapUsage")) as Record<string, number>;
    return usage.usedSize! + (usage.backingStorageSize ?? 0) + (usage.embedderHeapUsedSize ?? 0);
  };
  const memoryOfTerminal = async (kind: Kind) => {
    const before = await memory();
    const screen = await page.evaluateHandle(async (kind) => {
      const screen = await openScreen(kind, 10_000);
      await screen.write(`${"error".repeat(19)}xy\r\n`.repeat(10_100));
      await new Promise((resolve) => setTimeout(resolve, 1500));
      return screen;
    }, kind);
    const used = (await memory()) - before;
    await screen.evaluate((screen) => screen.dispose());
    return used;
  };

  /** The round with the median ratio, since other load on the machine comes and goes. */
  const middle = (rounds: Record<Kind, number[]>): [own: number, bare: number] =>
    rounds.widget
      .map((own, round): [number, number] => [own, rounds.bare[round]!])
      .toSorted((a, b) => a[0] / a[1] - b[0] / b[1])[Math.floor(ROUNDS / 2)]!;

  // Alternate, so that other load on the machine slows both down equally.
  const kinds: Kind[] = ["bare", "widget"];
  const runs: Record<Kind, Run[]> = { bare: [], widget: [] };
  const pauses: Record<Kind, number[]> = { bare: [], widget: [] };
  for (const kind of kinds) await draw(kind);
  for (let round = 0; round < ROUNDS; round++) {
    for (const kind of kinds) runs[kind].push(await draw(kind));
    for (const kind of kinds) pauses[kind].push(await pauseAfterFlood(kind));
    kinds.reverse();
  }
  const compare = (name: keyof Run, unit = 1) =>
    middle({
      widget: runs.widget.map((run) => run[name] / unit),
      bare: runs.bare.map((run) => run[name] / unit),
    });
  judge("output, against the bare emulator", compare("bytesPerSecond", 1_000_000), { atLeast: 0.9 }, "MB/s");
  judge("frames, against the bare emulator", compare("framesPerSecond"), { atLeast: 0.9 }, "a second");
  judge("longest pause while drawing, against the bare emulator", compare("longestPauseMs"), 2);
  judge("longest pause with 50,000 rows to colour, against the bare emulator", middle(pauses), 2);
  const [own, bare] = [await memoryOfTerminal("widget"), await memoryOfTerminal("bare")];
  judge("memory with 10,000 full rows, against the bare emulator", [own / 1e6, bare / 1e6], 1.2, "MB");
} finally {
  await browser.close();
  await served.close();
  for (const cleanUp of cleanUps) await cleanUp();
}
