import type { ProcessAllocator } from "./process-allocator.ts";
import type { UtilityProcess } from "./utility-process.ts";

/**
 * Starts the FIDO process on the first request and shares it while it runs, because a security key serves one
 * client at a time.
 */
export class FidoProcessAllocator implements ProcessAllocator {
  readonly #makeProcess: () => UtilityProcess;
  #childProcess: UtilityProcess | undefined;

  constructor(makeProcess: () => UtilityProcess) {
    this.#makeProcess = makeProcess;
  }

  allocate(): Promise<string> {
    if (!this.#childProcess) {
      const process = this.#makeProcess();
      this.#childProcess = process;
      void process.exited.then(() => {
        if (this.#childProcess === process) this.#childProcess = undefined;
      });
    }
    return this.#childProcess.handOut();
  }

  async closeAllServiceProcesses(): Promise<void> {
    await this.#childProcess?.end();
  }
}
