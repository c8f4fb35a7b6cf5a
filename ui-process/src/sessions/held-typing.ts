import { interruptedKeys } from "../terminal/interrupted-typing.ts";
import type { TerminalApi } from "../terminal/terminal-api.ts";
import type { CommandPrompt } from "./command-prompt.ts";

const CTRL_C = "\x03";

/**
 * Keeps what the user types into a new terminal until its shell waits for a command. A question that comes before gets
 * nothing of it: neither one of the connection, nor one on the screen, such as a second login.
 */
export class HeldTyping {
  /** Undefined while nothing is held. */
  #keys: string[] | undefined;
  #lastAt = 0;
  #isShellOpen = false;
  readonly #terminalApi: TerminalApi;
  readonly #prompt: CommandPrompt;

  constructor(terminalApi: TerminalApi, prompt: CommandPrompt) {
    this.#terminalApi = terminalApi;
    this.#prompt = prompt;
    terminalApi.holdTyping((keys) => this.#take(keys));
  }

  get isHolding(): boolean {
    return this.#keys !== undefined;
  }

  begin(): void {
    this.#keys ??= [];
  }

  /** Forgets it, and whatever the user adds to it without a pause: of "cd old; rm -r *", the rest must not run. */
  drop(): void {
    if (this.#keys?.length) interruptedKeys.begin(this.#lastAt);
    this.#keys = undefined;
  }

  /** Call this when the shell has opened, with what runs before the user's own commands. */
  async typeBehind(startupSnippet: Promise<unknown> | undefined): Promise<void> {
    this.#isShellOpen = true;
    if (!this.#keys?.length) this.#keys = undefined;
    await Promise.allSettled([startupSnippet]);
    // The snippet may still have lines for a shell that it has opened, and they come first.
    while (!this.#prompt.isFree) await this.#prompt.untilFree();
    const keys = this.#keys ?? [];
    this.#keys = undefined;
    for (const each of keys) this.#terminalApi.type(each);
  }

  #take(keys: string): boolean {
    if (!this.#keys) return false;
    if (this.#prompt.isAsking) {
      this.drop();
      return interruptedKeys.isGoingOn();
    }
    if (keys === CTRL_C) {
      // The program that has opened in place of a shell may show no prompt.
      this.#keys = this.#isShellOpen ? undefined : [];
      return !this.#isShellOpen;
    }
    this.#keys.push(keys);
    this.#lastAt = performance.now();
    return true;
  }
}
