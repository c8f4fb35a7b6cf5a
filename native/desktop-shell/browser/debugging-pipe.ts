import { EventEmitter } from "node:events";
import type { Readable, Writable } from "node:stream";

interface Reply {
  id?: number;
  method?: string;
  params?: Record<string, unknown>;
  sessionId?: string;
  result?: unknown;
  error?: { message: string };
}

export class BrowserGoneError extends Error {
  override name = "BrowserGoneError";
}

/**
 * Speaks the browser's debugging protocol over two pipes: JSON texts, each ended by a zero byte. An event is
 * emitted under its method's name with its parameters and, where one page sent it, that page's session.
 */
export class DebuggingPipe extends EventEmitter<Record<string, [params: never, sessionId?: string]>> {
  #output: Writable;
  #lastId = 0;
  #awaited = new Map<number, PromiseWithResolvers<unknown>>();
  #isClosed = false;

  constructor(output: Writable, input: Readable) {
    super();
    this.#output = output;
    // A dying browser breaks the pipe; its exit is reported through the process.
    output.on("error", () => this.#close());
    input.on("error", () => this.#close());
    input.on("close", () => this.#close());

    let pending: Buffer[] = [];
    input.on("data", (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
        pending.push(chunk.subarray(start, end));
        const text = Buffer.concat(pending).toString();
        pending = [];
        start = end + 1;
        this.#receive(JSON.parse(text) as Reply);
      }
      if (start < chunk.length) pending.push(chunk.subarray(start));
    });
  }

  send<Result = unknown>(method: string, params: object = {}, sessionId?: string): Promise<Result> {
    if (this.#isClosed) return Promise.reject(new BrowserGoneError("The browser has ended."));
    const id = ++this.#lastId;
    const answer = Promise.withResolvers<unknown>();
    this.#awaited.set(id, answer);
    this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    return answer.promise as Promise<Result>;
  }

  #receive({ id, method, params, sessionId, result, error }: Reply): void {
    if (method) {
      this.emit(method, params as never, sessionId);
      return;
    }
    const answer = this.#awaited.get(id!);
    this.#awaited.delete(id!);
    if (error) answer?.reject(new Error(error.message));
    else answer?.resolve(result);
  }

  #close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    for (const answer of this.#awaited.values())
      answer.reject(new BrowserGoneError("The browser has ended."));
    this.#awaited.clear();
  }
}
