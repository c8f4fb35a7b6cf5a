// The component kit against the library that it is built on: everything as a ratio within one page.
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { build, preview } from "vite";
import { findBrowser } from "#native/desktop-shell/browser/find-browser.ts";
import { judge } from "./support/judge.ts";

const folder = await mkdtemp(join(tmpdir(), "vellmar-bench-"));
// Bundles the page for production, so that the comparison runs on React's production code and not
// on the slower development build.
await build({
  configFile: false,
  logLevel: "error",
  root: import.meta.dirname,
  build: {
    outDir: folder,
    emptyOutDir: false,
    rolldownOptions: { input: join(import.meta.dirname, "kit.html") },
  },
});
/**
 * Port 0 takes any free port, so the page's address is known only from resolvedUrls. The server
 * listens on the loopback interface only.
 */
const server = await preview({
  configFile: false,
  build: { outDir: folder },
  preview: { port: 0, host: "127.0.0.1" },
});
const browser = await chromium.launch({ executablePath: findBrowser(), args: ["--disable-quic"] });

interface Comparison {
  own: number;
  library: number;
}
/**
 * Describes the functions that the page puts on globalThis. They are called by name through
 * evaluate, so the compiler can't notice when the two drift apart.
 */
type Bench = Record<"compareRows" | "compareMenus", () => Promise<Comparison>> & {
  openAndClose(times: number): Promise<void>;
  countCommitsOfThemeSwitch(): Promise<number>;
};

try {
  const page = await browser.newPage();
  page.on("pageerror", (error) => console.error(error));
  // Init scripts run before the page's own, and React looks for this hook while it loads.
  // Installed after goto, it would never be called.
  await page.addInitScript(() => {
    const hook = {
      commits: 0,
      supportsFiber: true,
      inject: () => 1,
      onCommitFiberUnmount() {},
      onCommitFiberRoot,
    };
    function onCommitFiberRoot() {
      hook.commits += 1;
    }
    Object.assign(globalThis, { __REACT_DEVTOOLS_GLOBAL_HOOK__: hook });
  });
  await page.goto(`${server.resolvedUrls!.local[0]}kit.html`);
  // The callback is sent to the page as source text and can't see variables from here, so the name
  // and the number travel as arguments.
  const bench = <Name extends keyof Bench>(name: Name, times?: number) =>
    page.evaluate(
      ({ name, times }) =>
        (globalThis as unknown as Record<string, (times?: number) => unknown>)[name]!(times),
      { name, times },
    ) as ReturnType<Bench[Name]>;

  const rows = await bench("compareRows");
  judge("1,000 rows, against the library's", [rows.own, rows.library], 1.5);
  const menus = await bench("compareMenus");
  judge("a menu of 30 entries, against the library's", [menus.own, menus.library], 1.5);

  const session = await page.context().newCDPSession(page);
  // Collects garbage before reading, so that the figure holds only what is still reachable and not
  // what merely awaits collection.
  const heapAfter = async (overlays: number) => {
    await bench("openAndClose", overlays);
    await session.send("HeapProfiler.collectGarbage");
    return (await session.send("Runtime.getHeapUsage")).usedSize;
  };
  const first = await heapAfter(50);
  // Adds 450 rounds to the first 50 in the same page, which makes 500 in all.
  const last = await heapAfter(450);
  judge("heap after 500 menus and dialogs, against the first 50", [last / 1e6, first / 1e6], 1.1, "MB");

  // The 10 is the number of switches that the page's function makes, and has to change together
  // with it.
  judge(
    "renderings, against switches of the theme",
    [await bench("countCommitsOfThemeSwitch"), 10],
    0,
    "times",
  );
} finally {
  // The folder goes last, because the server still serves files from it.
  await browser.close();
  await server.close();
  await rm(folder, { recursive: true });
}
