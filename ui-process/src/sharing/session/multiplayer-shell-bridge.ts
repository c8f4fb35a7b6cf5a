import type { ShellBridge, ShellInput } from "../../sessions/terminal-sharing.ts";
import { InterruptedTyping, interruptedKeys } from "../../terminal/interrupted-typing.ts";
import type { TerminalApi } from "../../terminal/terminal-api.ts";
import type { SharingContext } from "../sharing-context.ts";
import { MultiplayerApi } from "./multiplayer-api.ts";

/** Sits between a terminal and its shell, so that only the control owner of a shared session can type. */
export class MultiplayerShellBridge implements ShellBridge {
  readonly multiplayerApi = new MultiplayerApi();
  readonly context: SharingContext;
  readonly terminalApi: TerminalApi;
  /** What the user types while somebody else has control. */
  readonly unheardTyping = new InterruptedTyping();
  #shell: ShellInput | undefined;

  constructor(context: SharingContext, terminalApi: TerminalApi) {
    this.context = context;
    this.terminalApi = terminalApi;
    terminalApi.onTypedData.subscribe(() => this.takesInput || this.unheardTyping.begin());
    // The shell must not get the rest of a line whose beginning it has missed.
    this.multiplayerApi.onControlGained.subscribe(() => {
      const isFocused = document.activeElement === terminalApi.textareaElement;
      if (isFocused && this.unheardTyping.isGoingOn()) interruptedKeys.begin();
    });
  }

  readonly participantShellProvider: ShellBridge["participantShellProvider"] = {
    shell: async (connection, _size, callbacks) => {
      const { joinSession } = await import("./join-session.ts");
      await joinSession(this, connection, callbacks);
    },
    exec: () => Promise.reject(new Error("exec not supported for Multiplayer connections")),
  };

  setShell(shell: ShellInput | undefined): void {
    this.#shell = shell;
  }

  get takesInput(): boolean {
    const { sender, hasControl } = this.multiplayerApi;
    return !sender || hasControl;
  }

  processTerminalData(data: string | Uint8Array): boolean {
    const isTaken = this.#shell !== undefined && this.takesInput;
    if (isTaken) this.writeToShell(data);
    return isTaken;
  }

  /** For input whose right to the shell has been checked. */
  writeToShell(data: string | Uint8Array): void {
    const { sender, stats } = this.multiplayerApi;
    if (sender) stats.increaseReceiverCommands(data);
    if (typeof data === "string") this.#shell?.sendData(data);
    else this.#shell?.sendBinary(data);
  }

  stopMultiplayer(): void {
    this.multiplayerApi.dispose();
  }
}
