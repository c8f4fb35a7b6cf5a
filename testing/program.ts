import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readFileSync, rmSync, watch } from "node:fs";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { type BrowserContext, chromium, type Page } from "playwright-core";
import { endWithTests } from "./end-with-tests.ts";
import { temporaryFolder } from "./temporary-folder.ts";
import { virtualScreen } from "./virtual-screen.ts";
import { markAsWelcomed } from "./welcomed-profile.ts";

const PORT_FILE = "DevToolsActivePort";
/** Generous, for a busy machine. */
const START_PATIENCE_MS = 120_000;
const STEP_PATIENCE_MS = 60_000;
const END_PATIENCE_MS = 60_000;

export interface ProgramOptions {
  /** Further arguments of the program. */
  args?: string[];
  /** Further environment variables. */
  env?: NodeJS.ProcessEnv;
  /** An existing data folder, to restart the program on what it stored. */
  userDataPath?: string;
  /** Leaves a fresh profile as it is, so that the program opens with the welcome flow. */
  newcomer?: boolean;
}

/**
 * The real program, as a user has it on the screen. In its pages, `storeForUi` holds the window's store and
 * workflow runner.
 */
export interface Program {
  userDataPath: string;
  process: ChildProcess;
  /** Everything it has written to its console. */
  output(): string;
  /** Resolves once the output matches; what a window reports arrives a little later. */
  says(pattern: RegExp): Promise<void>;
  /** The pages of the windows that are open now, in the order in which they opened. */
  pages(): Page[];
  /** The first page that is open, or opens, with this window id; the first primary window has 3. */
  window(id: number): Promise<Page>;
  /** Call this after a page's process has died, because the old connection treats such a page as dead for ever. */
  reconnect(): Promise<void>;
  /** Starts the program once more on the same folder, as a user who clicks its icon again. */
  startAgain(args?: string[]): Promise<void>;
  /** Ends it as its menu would, and waits until it is gone. */
  quit(): Promise<void>;
}

/** Starts the program in its own folder on a virtual screen; it ends with the test. */
export async function startProgram(test: TestContext, options: ProgramOptions = {}): Promise<Program> {
  const userDataPath = options.userDataPath ?? temporaryFolder(test);
  if (!options.newcomer) markAsWelcomed(userDataPath);
  const preloads = [process.env.NODE_OPTIONS, options.env?.NODE_OPTIONS].filter(Boolean).join(" ");
  const env = {
    NODE_COMPILE_CACHE: join(import.meta.dirname, "../dist/compile-cache"),
    VELLMAR_BROWSER: join(import.meta.dirname, "browser.sh"),
    // As `npm start` runs it. What a test preloads changes the modules of the sources, which a bundle doesn't use.
    ...(!options.env?.NODE_OPTIONS?.includes("--import") && { VELLMAR_BUNDLES: "1" }),
    ...process.env,
    DISPLAY: await virtualScreen(),
    // Tests must not touch the key store of the developer's own session.
    DBUS_SESSION_BUS_ADDRESS: "disabled:",
    VELLMAR_DEBUGGING_PORT: "1",
    ...options.env,
    ...(preloads && { NODE_OPTIONS: preloads }),
  };
  const script = join(import.meta.dirname, "../main-process/main.ts");
  const run = (args: string[] = []) =>
    endWithTests(
      spawn(process.execPath, [script, `--user-data-dir=${userDataPath}`, ...args], {
        env,
        stdio: ["ignore", "pipe", "pipe"],
      }),
    );

  const browserFolder = join(userDataPath, "browser");
  rmSync(join(browserFolder, PORT_FILE), { force: true });
  const program = run(options.args);
  const ended = once(program, "exit");
  let output = "";
  for (const stream of [program.stdout, program.stderr]) {
    stream.on("data", (text) => {
      output += text;
    });
  }
  const quit = async () => {
    if (program.exitCode !== null || program.signalCode !== null) return;
    program.kill("SIGTERM");
    const patience = setTimeout(() => program.kill("SIGKILL"), END_PATIENCE_MS);
    await ended;
    clearTimeout(patience);
  };
  test.after(async () => {
    await quit();
    // Whatever the program may have left behind could hold these open, and the test with them.
    program.stdout.destroy();
    program.stderr.destroy();
  });

  let context: BrowserContext;
  const tooLate = new AbortController();
  void ended.then(() => tooLate.abort());
  const connect = async () => {
    while (true) {
      try {
        context = await connectToWindows(test, userDataPath, tooLate.signal);
        return;
      } catch (cause) {
        // A browser may exit at this moment and be replaced by another.
        if (tooLate.signal.aborted) throw new Error(`The program has ended:\n${output}`, { cause });
      }
    }
  };
  await connect();
  return {
    userDataPath,
    process: program,
    output: () => output,
    async says(pattern) {
      const signal = AbortSignal.timeout(START_PATIENCE_MS);
      while (!pattern.test(output)) {
        await Promise.race(
          [program.stdout, program.stderr].map((stream) => once(stream, "data", { signal })),
        );
      }
    },
    pages: () => context.pages(),
    window: (id) =>
      findWindow(context, id).catch((cause) => {
        throw new Error(`Window ${id} has not shown. The program has said:\n${output}`, { cause });
      }),
    reconnect: connect,
    async startAgain(args) {
      const start = run(args);
      test.after(() => start.kill());
      await once(start, "exit");
    },
    quit,
  };
}

/** The windows that a program with a debugging port shows on this folder. */
export async function connectToWindows(
  test: TestContext,
  userDataPath: string,
  signal?: AbortSignal,
): Promise<BrowserContext> {
  const port = await debuggingPort(join(userDataPath, "browser"), signal);
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  test.after(() => browser.close());
  const context = browser.contexts()[0]!;
  context.setDefaultTimeout(STEP_PATIENCE_MS);
  return context;
}

async function findWindow(context: BrowserContext, id: number): Promise<Page> {
  const isIt = (page: Page) => new URL(page.url()).searchParams.get("id") === String(id);
  const page =
    context.pages().find(isIt) ??
    (await context.waitForEvent("page", {
      // A page is announced before it has navigated to its address.
      predicate: async (opened) => {
        // A page that closes at once was a duplicate opened by a slow browser.
        await opened.waitForURL(/^http/).catch(() => {});
        return !opened.isClosed() && isIt(opened);
      },
      timeout: START_PATIENCE_MS,
    }));
  await page.waitForSelector("#root > *", { timeout: START_PATIENCE_MS });
  return page;
}

/** The browser writes its port into its folder as soon as it listens. */
async function debuggingPort(folder: string, signal: AbortSignal | undefined): Promise<string> {
  const file = join(folder, PORT_FILE);
  await mkdir(folder, { recursive: true });
  const port = Promise.withResolvers<string>();
  const read = () => {
    const found = existsSync(file) && readFileSync(file, "utf8").split("\n")[0];
    if (found) port.resolve(found);
  };
  const watcher = watch(folder, read);
  signal?.addEventListener("abort", () => port.reject(signal.reason));
  read();
  return port.promise.finally(() => watcher.close());
}
