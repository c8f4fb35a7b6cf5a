import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";

type Answer = (request: IncomingMessage, response: ServerResponse) => void;

/**
 * Listens on this machine alone, under a host name that nobody knows, and holds every request until somebody is
 * there to answer: the browser can be sent to an address of ours before the rest of the program has loaded.
 */
export class HeldServer {
  readonly server: Server;
  readonly host: string;
  #waiting: Parameters<Answer>[] = [];
  readonly #hold: Answer = (...request) => void this.#waiting.push(request);

  static async listen(): Promise<HeldServer> {
    const server = createServer().listen(0, "127.0.0.1");
    await once(server, "listening");
    return new HeldServer(server);
  }

  private constructor(server: Server) {
    this.server = server;
    this.host = `${randomBytes(16).toString("hex")}.localhost:${(server.address() as AddressInfo).port}`;
    server.on("request", this.#hold);
  }

  get origin(): string {
    return `http://${this.host}`;
  }

  answer(answer: Answer): void {
    this.server.off("request", this.#hold);
    this.server.on("request", answer);
    for (const request of this.#waiting.splice(0)) answer(...request);
  }
}
