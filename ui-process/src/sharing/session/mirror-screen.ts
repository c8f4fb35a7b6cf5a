import type { ShellCallbacks } from "#shared/connecting/service-provider.ts";
import type { TerminalApi } from "../../terminal/terminal-api.ts";

/** The host is a stranger too, and the emulator allocates every cell. */
const MAX_SIDE = 2000;
/** An honest host stops sending at a quarter of this, and waits until the guest has caught up. */
const MAX_UNDRAWN_LENGTH = 32 * 1024 * 1024;
const bounded = (side: number) => Math.min(Math.max(Math.round(side), 1), MAX_SIDE);

/** Draws the host's output on a guest's terminal, and resizes it at the same point of the output as the host's. */
export class MirrorScreen {
  readonly #terminalApi: Pick<TerminalApi, "keepSize">;
  readonly #onOutput: ShellCallbacks["onOutput"];
  readonly #lifetime: AbortSignal;
  /** Output that comes after a resize waits for it. */
  #resized: Promise<unknown> = Promise.resolve();
  #drawn: Promise<unknown> = Promise.resolve();
  #undrawnLength = 0;

  constructor(
    terminalApi: Pick<TerminalApi, "keepSize">,
    onOutput: ShellCallbacks["onOutput"],
    lifetime: AbortSignal,
  ) {
    this.#terminalApi = terminalApi;
    this.#onOutput = onOutput;
    this.#lifetime = lifetime;
  }

  /** Returns false, and takes nothing, when too much is waiting already. */
  write(text: string): boolean {
    if (this.#undrawnLength > MAX_UNDRAWN_LENGTH) return false;
    const { length } = text;
    this.#undrawnLength += length;
    const written = this.#resized.then(async () => {
      if (!this.#lifetime.aborted) await this.#onOutput(text);
      this.#undrawnLength -= length;
    });
    // The terminal takes an empty text at once, ahead of what is waiting.
    if (length > 0) this.#drawn = written;
    return true;
  }

  resize([columns, rows]: [number, number]): void {
    this.#resized = this.#drawn.then(() => {
      if (!this.#lifetime.aborted) this.#terminalApi.keepSize(bounded(columns), bounded(rows));
    });
    this.#drawn = this.#resized;
  }

  /** Resolves when everything that has come so far is in the terminal. */
  untilDrawn(): Promise<unknown> {
    return this.#drawn;
  }
}
