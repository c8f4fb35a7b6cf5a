import type { Socket } from "node:net";
import type { WebSocket } from "ws";
import { ANONYMOUS_BYTES, readJson } from "./read-body.ts";
import { type Refused, toRefusal } from "./refused.ts";

/** A client that is silent for this long is considered gone. */
const SILENT_SOCKET_MS = 2 * 60 * 1000;

/** A client's WebSocket. It is cut off once it has sent more than a stranger may, unless it was admitted before. */
export class ClientSocket {
  readonly socket: WebSocket;
  /** The client's network address, unless it has gone already. */
  readonly address: string | undefined;
  /** What a program sends to the service that it runs for itself. */
  readonly programKey: unknown;
  #allowance = ANONYMOUS_BYTES;

  constructor(
    socket: WebSocket,
    connection: Socket,
    { address, programKey }: Pick<ClientSocket, "address" | "programKey">,
  ) {
    this.socket = socket;
    this.address = address;
    this.programKey = programKey;
    connection.setTimeout(SILENT_SOCKET_MS, () => socket.terminate());
    // Counted as the bytes come in: a frame is only reported when all of it is in memory.
    connection.prependListener("data", ({ length }: Buffer) => {
      this.#allowance -= length;
      if (this.#allowance < 0) socket.terminate();
    });
    // There is nobody to report the error to once the client has disconnected.
    socket.on("error", () => {});
  }

  /** The client has shown a session, and may send large frames from now on. */
  admit(): void {
    this.#allowance = Number.POSITIVE_INFINITY;
  }

  /** Hands over each frame as JSON. Whatever fails there is answered with `refuse`, and cannot end the service. */
  onFrame(take: (frame: unknown) => unknown, refuse: (refusal: Refused) => void): void {
    this.socket.on("message", async (data: Buffer) => {
      // Frames that were read already still come after a close.
      if (this.socket.readyState !== this.socket.OPEN) return;
      try {
        const taken = take(readJson(data));
        if (taken instanceof Promise) await taken;
      } catch (error) {
        refuse(toRefusal(error));
      }
    });
  }

  send(frame: unknown): void {
    this.socket.send(JSON.stringify(frame));
  }
}
