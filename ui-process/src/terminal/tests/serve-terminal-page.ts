/*
 * Builds a test page with Vite and serves it from a local HTTP server, whose port also takes the
 * WebSocket that joins the page's terminals to real programs. Each connection gets a link of its
 * own, with the modules held in the returned object and a set of shells. A caller must therefore
 * fill in the modules before it opens the page. What terminals send is recorded by terminal ID in
 * one object for all connections, while the built folder is reused by later calls for the same
 * page.
 */
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { homedir, tmpdir } from "node:os";
import { extname, join } from "node:path";
import { build } from "vite";
import { WebSocketServer } from "ws";
import { PseudoTerminal } from "#native/pseudo-terminal/pseudo-terminal.ts";
import { Link } from "#shared/link/link.ts";
import { webSocketChannel } from "#shared/link/web-socket-channel.ts";

interface ShellOptions {
  command: string[];
  env: Record<string, string>;
  cols: number;
  rows: number;
}

/** What the page's terminals are joined to. */
export interface ShellsForPage {
  /**
   * Output comes back as the event "output" followed by the ID, so the page must listen for it
   * before calling this.
   */
  start(id: string, options: ShellOptions): void;
  send(id: string, text: string): void;
  sendBytes(id: string, bytes: Uint8Array): void;
  resize(id: string, cols: number, rows: number): void;
}

export interface ServedTerminalPage {
  address: string;
  /** What each terminal has sent, since its program was started. */
  received: Record<string, string>;
  /** Modules that main provides in the program. */
  modules: Record<string, object>;
  close(): Promise<void>;
}

/** The most output that may be in transit to the page. */
const UNHANDLED_LIMIT_BYTES = 1_000_000;
/**
 * Output that arrives within this time goes to the page as one message.
 */
const OUTPUT_DELAY_MS = 4;

/**
 * A file with another extension is sent without a content type.
 */
const contentTypes: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
};

/** The same rules as for the program's pages. */
const contentPolicy = (nonce: string) =>
  [
    "default-src 'none'",
    `script-src 'self' 'nonce-${nonce}'`,
    `style-src 'self' 'nonce-${nonce}'`,
    "style-src-attr 'unsafe-inline'",
    "img-src 'self' data: blob:",
    "font-src 'self' data:",
    "connect-src 'self'",
  ].join("; ");

/** Serves a page whose terminals run real programs, without the rest of the program. */
export async function serveTerminalPage(
  environment: object,
  page = join(import.meta.dirname, "terminal-page.html"),
): Promise<ServedTerminalPage> {
  const built = builds.get(page) ?? buildPage(page);
  // The promise is stored before the build is done, so calls that overlap share one build.
  builds.set(page, built);
  const folder = await built;
  const served: ServedTerminalPage = {
    address: "",
    received: {},
    modules: {},
    async close() {
      // Sockets that have become WebSockets are not ended by closeAllConnections, so they are
      // ended here by themselves.
      for (const client of sockets.clients) client.terminate();
      server.closeAllConnections();
      server.close();
    },
  };
  const server = createServer(async (request, response) => {
    const path = new URL(request.url!, "http://localhost").pathname;
    // Answered from memory, since the environment belongs to this call and the built folder may be
    // shared.
    if (path === "/environment.json") return void response.end(JSON.stringify(environment));
    // A missing file or a folder's path leads to a 404. An empty file still gives a buffer, which
    // counts as true, and is served.
    const content = await readFile(join(folder, path)).catch(() => undefined);
    if (!content) return void response.writeHead(404).end();
    const type = contentTypes[extname(path)];
    if (type) response.setHeader("content-type", type);
    if (extname(path) !== ".html") return void response.end(content);
    // Every HTML response has a new nonce. It must be the same in the header and in the page,
    // where the build has left a placeholder for it.
    const nonce = randomBytes(16).toString("base64");
    response.setHeader("content-security-policy", contentPolicy(nonce));
    response.end(content.toString().replaceAll("__NONCE__", nonce));
  }).listen(0, "127.0.0.1");
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await once(server, "listening");
  const sockets = new WebSocketServer({ server });
  sockets.on("connection", (socket) => {
    const link = new Link(webSocketChannel(socket));
    // Read anew for each connection, so modules set after this function has returned are still
    // provided.
    for (const [name, module] of Object.entries(served.modules)) link.provide(name, module);
    provideShells(link, served.received);
  });
  // Browsers treat localhost as a secure context even over plain HTTP, which the clipboard needs.
  served.address = `http://localhost:${(server.address() as AddressInfo).port}/${page.split("/").at(-1)}`;
  return served;
}

/** By page, the folder that holds it. A build takes as long as many a test. */
const builds = new Map<string, Promise<string>>();

async function buildPage(page: string): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), "vellmar-terminal-"));
  // The folder outlives a single test because later ones reuse it. Exit handlers cannot wait for
  // promises, hence the synchronous removal.
  process.on("exit", () => rmSync(folder, { recursive: true, force: true }));
  await build({
    configFile: false,
    root: join(page, ".."),
    publicDir: join(import.meta.dirname, "../../../../page-bridge/public"),
    html: { cspNonce: "__NONCE__" },
    logLevel: "error",
    build: { outDir: folder, emptyOutDir: true, target: "esnext", rolldownOptions: { input: page } },
  });
  return folder;
}

function provideShells(link: Link, received: Record<string, string>): void {
  const shells = new Map<string, PseudoTerminal>();
  link.provide("shells", {
    start(id, { command, env, cols, rows }) {
      received[id] = "";
      const [file, ...args] = command as [string, ...string[]];
      // One decoder per shell keeps the start of a character whose bytes are split between two
      // chunks, such as the three bytes of 漢.
      const decoder = new TextDecoder();
      let text = "";
      // Sends what has gathered and empties it, then pauses the program if too much is still on
      // its way to the page. The program goes on when the link has drained, so endless output
      // cannot pile up without limit.
      const sendOutput = () => {
        link.emit(`output ${id}`, text);
        text = "";
        if (link.unhandledBytes < UNHANDLED_LIMIT_BYTES) return;
        shell.pause();
        void link.drained().then(() => shell.resume());
      };
      // The caller's variables are spread last and so win over those of this process and the
      // defaults.
      const shell = new PseudoTerminal(
        {
          file,
          args,
          name: "xterm-256color",
          columns: cols,
          rows,
          cwd: env.PWD ?? homedir(),
          env: { ...process.env, COLORTERM: "truecolor", LANG: "C.UTF-8", ...env },
        },
        (bytes) => {
          // Only the first piece of a batch sets the timer; the pieces after it are added to the
          // text that is waiting.
          if (!text) setTimeout(sendOutput, OUTPUT_DELAY_MS);
          text += decoder.decode(bytes, { stream: true });
        },
      );
      shells.set(id, shell);
    },
    send(id, text) {
      // Only text is recorded. Bytes from sendBytes go to the program without being noted.
      received[id] += text;
      shells.get(id)?.write(text);
    },
    sendBytes: (id, bytes) => shells.get(id)?.write(bytes),
    resize: (id, cols, rows) => shells.get(id)?.resize(cols, rows),
  } satisfies ShellsForPage);
  // Programs do not outlast the connection of the page that started them.
  void link.closed.then(() => {
    for (const shell of shells.values()) shell.kill();
  });
}
