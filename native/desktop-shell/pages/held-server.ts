import { once } from "node:events";
import type { Server as HttpServer } from "node:http";
import { type AddressInfo, createServer, type Server, type Socket } from "node:net";

/**
 * Listens on this machine alone, under a host name that nobody knows, and holds every connection until somebody is
 * there to answer: the browser can be sent to an address of ours before the rest of the program has loaded.
 */
export class HeldServer {
  readonly host: string;
  readonly #server: Server;
  readonly #open = new Set<Socket>();
  #waiting: Socket[] = [];
  readonly #hold = (socket: Socket) => void this.#waiting.push(socket);

  static async listen(): Promise<HeldServer> {
    const server = createServer({ pauseOnConnect: true }).listen(0, "127.0.0.1");
    await once(server, "listening");
    return new HeldServer(server);
  }

  private constructor(server: Server) {
    const name = crypto.randomUUID().replaceAll("-", "");
    this.host = `${name}.localhost:${(server.address() as AddressInfo).port}`;
    this.#server = server;
    server.on("connection", this.#hold);
    server.on("connection", (socket) => {
      this.#open.add(socket);
      socket.on("close", () => this.#open.delete(socket));
    });
  }

  get origin(): string {
    return `http://${this.host}`;
  }

  /** Hands every connection over, those that wait first. */
  passTo(answering: HttpServer): void {
    const pass = (socket: Socket) => {
      answering.emit("connection", socket);
      socket.resume();
    };
    this.#server.off("connection", this.#hold);
    this.#server.on("connection", pass);
    for (const socket of this.#waiting.splice(0)) pass(socket);
  }

  close(): void {
    this.#server.close();
    for (const socket of this.#open) socket.destroy();
  }
}
