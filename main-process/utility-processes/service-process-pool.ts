import type { ProcessAllocator } from "./process-allocator.ts";
import type { UtilityProcess } from "./utility-process.ts";

/** Gives each client its own service process. One is always started in advance, so that no client has to wait. */
export class ServiceProcessPool implements ProcessAllocator {
  readonly #makeProcess: () => UtilityProcess;
  readonly #runningProcesses = new Set<UtilityProcess>();
  #preallocated: UtilityProcess;

  constructor(makeProcess: () => UtilityProcess) {
    this.#makeProcess = makeProcess;
    this.#preallocated = this.#createProcess();
  }

  allocate(): Promise<string> {
    // The spare process may have died while it waited.
    const isAlive = this.#runningProcesses.has(this.#preallocated);
    const allocated = isAlive ? this.#preallocated : this.#createProcess();
    this.#preallocated = this.#createProcess();
    return allocated.handOut();
  }

  async closeAllServiceProcesses(): Promise<void> {
    const ending = [...this.#runningProcesses];
    // A client that asks again at once must not get the spare process, which is about to exit.
    this.#runningProcesses.clear();
    await Promise.all(ending.map((process) => process.end()));
  }

  #createProcess(): UtilityProcess {
    const process = this.#makeProcess();
    this.#runningProcesses.add(process);
    void process.exited.then(() => this.#runningProcesses.delete(process));
    return process;
  }
}
