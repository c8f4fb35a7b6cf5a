import type { ShellCallbacks } from "#shared/connecting/service-provider.ts";
import type { TerminalApi } from "../../terminal/terminal-api.ts";

/** The host is a stranger too, and the emulator allocates every cell. */
const MAX_SIDE = 2000;
const bounded = (side: number) => Math.min(Math.max(Math.round(side), 1), MAX_SIDE);

/** Draws the host's output on a guest's terminal, and resizes it at the same point of the output as the host's. */
export class MirrorScreen {
  readonly #terminalApi: Pick<TerminalApi, "keepSize">;
  readonly #onOutput: ShellCallbacks["onOutput"];
  readonly #lifetime: AbortSignal;
  #steps: (string | [columns: number, rows: number])[] = [];
  #drawn: unknown;
  #isWorking = false;

  constructor(
    terminalApi: Pick<TerminalApi, "keepSize">,
    onOutput: ShellCallbacks["onOutput"],
    lifetime: AbortSignal,
  ) {
    this.#terminalApi = terminalApi;
    this.#onOutput = onOutput;
    this.#lifetime = lifetime;
  }

  push(step: string | [columns: number, rows: number]): void {
    this.#steps.push(step);
    if (!this.#isWorking) void this.#work();
  }

  async #work(): Promise<void> {
    this.#isWorking = true;
    while (this.#steps.length > 0) {
      for (const step of this.#steps.splice(0)) {
        if (typeof step !== "string") await this.#drawn;
        if (this.#lifetime.aborted) return;
        if (typeof step === "string") this.#drawn = this.#onOutput(step);
        else this.#terminalApi.keepSize(bounded(step[0]), bounded(step[1]));
      }
    }
    this.#isWorking = false;
  }
}
