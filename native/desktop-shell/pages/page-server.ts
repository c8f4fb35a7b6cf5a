import { randomBytes, timingSafeEqual } from "node:crypto";
import { readFile } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { Socket } from "node:net";
import { extname, join, normalize, sep } from "node:path";
import { WebSocketServer } from "ws";
import type { Channel } from "#shared/link/channel.ts";
import { webSocketChannel } from "#shared/link/web-socket-channel.ts";
import type { HeldServer } from "./held-server.ts";

/** An empty page, from which a window navigates to an external website. */
export const BLANK_PAGE = "blank";

const COOKIE = "key";
/** The placeholder for the nonce in the built pages. */
const NONCE_PLACEHOLDER = "__NONCE__";

const contentTypes: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".webp": "image/webp",
  ".mp4": "video/mp4",
  ".woff2": "font/woff2",
  ".woff": "font/woff",
  ".ttf": "font/ttf",
  ".wasm": "application/wasm",
};

const contentPolicy = (nonce: string, frameOrigins: string[]) =>
  [
    "default-src 'none'",
    "script-src 'self' 'wasm-unsafe-eval'",
    `style-src 'self' 'nonce-${nonce}'`,
    "style-src-attr 'unsafe-inline'",
    "img-src 'self' data: blob:",
    "font-src 'self' data:",
    "connect-src 'self'",
    "worker-src 'self' blob:",
    "media-src 'self'",
    ...(frameOrigins.length > 0 ? [`frame-src ${frameOrigins.join(" ")}`] : []),
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join("; ");

/** Takes a connection that a page has opened; the request has been checked. */
type UpgradeHandler = (name: string, request: IncomingMessage, socket: Socket, head: Buffer) => void;

/**
 * Serves the program's pages and their connections to our own browser only. It refuses any client that does not
 * know the host name or lacks the key that the browser was given.
 */
export class PageServer {
  readonly origin: string;
  /** The foreign sites that the page with this path may show in a frame. */
  getFrameOrigins: (path: string) => string[] = () => [];
  readonly #host: string;
  readonly #key = randomBytes(32).toString("base64url");
  readonly #held: HeldServer;
  readonly #server = createServer();
  readonly #pagesFolder: () => Promise<string>;
  readonly #mounts = new Map<string, () => Promise<string>>();
  #firstVisit: Promise<void> | undefined;
  readonly #upgrades = new Map<string, UpgradeHandler>();
  readonly #webSockets = new WebSocketServer({ noServer: true, maxPayload: 2 ** 31 - 1 });

  constructor(held: HeldServer, pagesFolder: () => Promise<string>) {
    this.#held = held;
    this.#host = held.host;
    this.origin = held.origin;
    this.#pagesFolder = pagesFolder;
    const server = this.#server;
    server.on("request", (request, response) => {
      this.#answer(request, response).catch(() => response.destroy());
    });
    server.on("upgrade", (request, socket: Socket, head) => this.#upgrade(request, socket, head));
    // A closing page may abort a request at any moment.
    server.on("clientError", (_, socket) => socket.destroy());
    held.passTo(server);
  }

  /** The key as a cookie. The browser forgets it when its last window closes. */
  get cookie(): object {
    const source = { sourcePort: Number(new URL(this.origin).port), sourceScheme: "NonSecure" };
    return {
      name: COOKIE,
      value: this.#key,
      url: this.origin,
      httpOnly: true,
      sameSite: "Strict",
      ...source,
    };
  }

  /**
   * A browser starts on one of our pages before it can be given the key: its first request waits for that. Nothing
   * tells that request from a stranger's, so all are admitted until the key is first seen.
   */
  admitFirstVisit(keyGiven: Promise<void>): void {
    this.#firstVisit = keyGiven;
  }

  /** Files below `/<name>/` come from a folder of their own, which is not asked for until one of them is. */
  mount(name: string, folder: () => Promise<string>): void {
    this.#mounts.set(name, folder);
  }

  /** Connections to `/<kind>/<name>` go to the handler. */
  onUpgrade(kind: string, handler: UpgradeHandler): void {
    this.#upgrades.set(kind, handler);
  }

  /** Like `onUpgrade`, for connections that this process handles itself. */
  onConnection(kind: string, listener: (name: string, channel: Channel) => void): void {
    this.onUpgrade(kind, (name, request, socket, head) => {
      this.#webSockets.handleUpgrade(request, socket, head, (webSocket) =>
        listener(name, webSocketChannel(webSocket)),
      );
    });
  }

  close(): void {
    this.#held.close();
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const isForUs = request.headers.host === this.#host && this.#isFromOurPage(request);
    if (!isForUs || request.method !== "GET") return refuse(response);
    const path = normalize(decodeURIComponent(new URL(request.url!, this.origin).pathname));
    if (this.#hasKey(request)) {
      this.#firstVisit = undefined;
    } else {
      // The HTML file is only an empty frame: everything that it loads needs the key.
      const keyGiven = extname(path) === ".html" && this.#firstVisit;
      if (!keyGiven) return refuse(response);
      await keyGiven;
    }
    response.setHeader("permissions-policy", "microphone=()");
    if (path === `/${BLANK_PAGE}`) {
      response.writeHead(200, { "content-type": contentTypes[".html"] }).end("<!doctype html>");
      return;
    }
    const type = contentTypes[extname(path)];
    const content = type && (await readFile(await this.#locate(path)).catch(() => undefined));
    if (!content) {
      response.writeHead(404).end();
      return;
    }
    response.setHeader("content-type", type);
    response.setHeader("x-content-type-options", "nosniff");
    response.setHeader("referrer-policy", "no-referrer");
    if (extname(path) !== ".html") return sendFile(response, content, request.headers.range);
    const nonce = randomBytes(16).toString("base64");
    response.setHeader("content-security-policy", contentPolicy(nonce, this.getFrameOrigins(path)));
    response.setHeader("cache-control", "no-store");
    response.end(content.toString().replaceAll(NONCE_PLACEHOLDER, nonce));
  }

  async #locate(path: string): Promise<string> {
    const [, first = "", ...rest] = path.split(sep);
    const mounted = this.#mounts.get(first);
    return mounted ? join(await mounted(), ...rest) : join(await this.#pagesFolder(), path);
  }

  #upgrade(request: IncomingMessage, socket: Socket, head: Buffer): void {
    socket.on("error", () => socket.destroy());
    const [, kind = "", name = ""] = (request.url ?? "").split("/");
    const handler = this.#upgrades.get(kind);
    const isAllowed =
      request.headers.host === this.#host && request.headers.origin === this.origin && this.#hasKey(request);
    if (handler && isAllowed) handler(name, request, socket, head);
    else socket.end("HTTP/1.1 403 Forbidden\r\n\r\n");
  }

  /** The browser sends an origin where it matters; a plain navigation has none. */
  #isFromOurPage({ headers }: IncomingMessage): boolean {
    return headers.origin === undefined || headers.origin === this.origin;
  }

  #hasKey({ headers }: IncomingMessage): boolean {
    const given = Buffer.from(headers.cookie ?? "");
    const expected = Buffer.from(`${COOKIE}=${this.#key}`);
    return given.length === expected.length && timingSafeEqual(given, expected);
  }
}

/** The browser reads a video in ranges, and can only loop one whose server offers them. */
function sendFile(response: ServerResponse, content: Buffer, range = ""): void {
  response.setHeader("accept-ranges", "bytes");
  const [, first, last] = /^bytes=(\d+)-(\d*)$/.exec(range) ?? [];
  if (!first) return void response.end(content);
  const start = Number(first);
  const end = Math.min(last ? Number(last) : Infinity, content.length - 1);
  if (start > end)
    return void response.writeHead(416, { "content-range": `bytes */${content.length}` }).end();
  response.statusCode = 206;
  response.setHeader("content-range", `bytes ${start}-${end}/${content.length}`);
  response.end(content.subarray(start, end + 1));
}

function refuse(response: ServerResponse): void {
  response.writeHead(403).end();
}
