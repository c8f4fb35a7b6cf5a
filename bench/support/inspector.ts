/*
 * Speaks the DevTools protocol with a Node process over a WebSocket, to measure its memory and
 * reach into its live objects. `attach` makes the process open its debugger and connects to the
 * address that it prints. After that, each request goes through `#ask`, which files a promise
 * under a new id, and the socket's listener settles that promise when the answer with the same id
 * arrives.
 */
import type { Program } from "#testing/program.ts";

interface RemoteObject {
  objectId?: string;
  value?: unknown;
}

/** Looks into a running Node process of the program, which has to be started with `--inspect-port=0`. */
export class Inspector {
  readonly #socket: WebSocket;
  /**
   * By request id. `never` fits every result type, so one map can hold them all.
   */
  readonly #awaited = new Map<number, PromiseWithResolvers<never>>();
  #lastId = 0;

  static async attach(program: Pick<Program, "output">, pid: number): Promise<Inspector> {
    const addresses = () => program.output().match(/ws:\/\/\S+/g) ?? [];
    // The output may already name addresses from earlier, so only a growing count shows that this
    // signal was answered. With one known address, the loop ends at two and takes the last.
    const known = addresses().length;
    // Node opens its inspector on this signal.
    process.kill(pid, "SIGUSR1");
    while (addresses().length === known) await new Promise((resolve) => setTimeout(resolve, 20));
    const socket = new WebSocket(addresses().at(-1)!);
    await new Promise((resolve) => socket.addEventListener("open", resolve));
    return new Inspector(socket);
  }

  private constructor(socket: WebSocket) {
    this.#socket = socket;
    socket.addEventListener("message", ({ data }: MessageEvent<string>) => {
      const { id, result, error } = JSON.parse(data);
      // Events of the protocol carry no id, so they find no entry and are dropped.
      if (error) this.#awaited.get(id)?.reject(new Error(error.message));
      else this.#awaited.get(id)?.resolve(result as never);
    });
  }

  async collectGarbage(): Promise<void> {
    await this.#ask("HeapProfiler.collectGarbage");
  }

  async heapUsed(): Promise<number> {
    // Garbage that is still uncollected would otherwise count as used. On a fresh inspector this
    // sends request 1, and the usage is request 2.
    await this.collectGarbage();
    return (await this.#ask<{ usedSize: number }>("Runtime.getHeapUsage")).usedSize;
  }

  /** The process's memory use, in bytes. */
  async memoryUsed(): Promise<number> {
    await this.collectGarbage();
    const expression = "process.memoryUsage().rss";
    return (await this.#ask<{ result: { value: number } }>("Runtime.evaluate", { expression })).result.value;
  }

  /** The first object of a class that a module exports. */
  async findInstance(modulePath: string, className: string): Promise<RemoteObject> {
    // Evaluated code has no `require` of its own, so one is made from the built-in module.
    const expression = `process.getBuiltinModule("module").createRequire(${JSON.stringify(modulePath)})(${JSON.stringify(modulePath)}).${className}.prototype`;
    const prototype = await this.#ask<{ result: RemoteObject }>("Runtime.evaluate", { expression });
    const { objects } = await this.#ask<{ objects: RemoteObject }>("Runtime.queryObjects", {
      prototypeObjectId: prototype.result.objectId,
    });
    // The query answers with a handle to an array in the other process, so its first element has
    // to be picked there.
    return this.call(objects, "function () { return this[0]; }");
  }

  /**
   * Runs the function in the process with the target as `this`. Arguments travel as JSON, so they
   * must be plain values. An object comes back as a handle with an `objectId`, a primitive as
   * `value`.
   */
  async call(target: RemoteObject, functionDeclaration: string, ...args: unknown[]): Promise<RemoteObject> {
    const { result, exceptionDetails } = await this.#ask<{
      result: RemoteObject;
      exceptionDetails?: { exception: { description: string } };
    }>("Runtime.callFunctionOn", {
      objectId: target.objectId,
      functionDeclaration,
      arguments: args.map((value) => ({ value })),
    });
    // A throw inside the function arrives as a successful answer, which the listener doesn't
    // reject.
    if (exceptionDetails) throw new Error(exceptionDetails.exception.description);
    return result;
  }

  close(): void {
    this.#socket.close();
  }

  #ask<Result>(method: string, params: object = {}): Promise<Result> {
    const id = ++this.#lastId;
    const answer = Promise.withResolvers<never>();
    this.#awaited.set(id, answer);
    this.#socket.send(JSON.stringify({ id, method, params }));
    return answer.promise;
  }
}
