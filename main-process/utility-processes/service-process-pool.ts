import type { ProcessAllocator } from "./process-allocator.ts";
import type { UtilityProcess } from "./utility-process.ts";

/** Gives everybody a service process of their own. One is always started in advance, so nobody waits for it. */
export class ServiceProcessPool implements ProcessAllocator {
  readonly #makeProcess: () => UtilityProcess;
  readonly #runningProcesses = new Set<UtilityProcess>();
  #preallocated: UtilityProcess;

  constructor(makeProcess: () => UtilityProcess) {
    this.#makeProcess = makeProcess;
    this.#preallocated = this.#createProcess();
  }

  allocate(): Promise<string> {
    // It may have died while it waited.
    const isAlive = this.#runningProcesses.has(this.#preallocated);
    const allocated = isAlive ? this.#preallocated : this.#createProcess();
    this.#preallocated = this.#createProcess();
    return allocated.handOut();
  }

  async closeAllServiceProcesses(): Promise<void> {
    await Promise.all(this.#runningProcesses.values().map((process) => process.end()));
  }

  #createProcess(): UtilityProcess {
    const process = this.#makeProcess();
    this.#runningProcesses.add(process);
    void process.exited.then(() => this.#runningProcesses.delete(process));
    return process;
  }
}
