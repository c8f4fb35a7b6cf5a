import { once } from "node:events";
import type { Server as HttpServer } from "node:http";
import { type AddressInfo, createServer, type Server, type Socket } from "node:net";

/**
 * Listens on the loopback address under a random host name, and holds every connection until the real server is
 * ready. This lets the browser open our address before the rest of the program has loaded.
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

  /** Hands over all connections, starting with those that are waiting. */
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
