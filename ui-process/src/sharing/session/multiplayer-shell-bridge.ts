import type { ShellBridge, ShellInput } from "../../sessions/terminal-sharing.ts";
import type { TerminalApi } from "../../terminal/terminal-api.ts";
import type { SharingContext } from "../sharing-context.ts";
import { MultiplayerApi } from "./multiplayer-api.ts";

/** Sits between a terminal and its shell, so that only the control owner of a shared session can type. */
export class MultiplayerShellBridge implements ShellBridge {
  readonly multiplayerApi = new MultiplayerApi();
  readonly context: SharingContext;
  readonly terminalApi: TerminalApi;
  #shell: ShellInput | undefined;

  constructor(context: SharingContext, terminalApi: TerminalApi) {
    this.context = context;
    this.terminalApi = terminalApi;
  }

  readonly participantShellProvider: ShellBridge["participantShellProvider"] = {
    shell: async (connection, _size, callbacks) => {
      const { joinSession } = await import("./join-session.ts");
      await joinSession(this, connection, callbacks);
    },
    exec: () => Promise.reject(new Error("exec not supported for Multiplayer connections")),
  };

  get onControlLost(): ShellBridge["onControlLost"] {
    return this.multiplayerApi.onControlLost;
  }

  setShell(shell: ShellInput | undefined): void {
    this.#shell = shell;
  }

  processTerminalData(data: string | Uint8Array): boolean {
    const { sender, hasControl } = this.multiplayerApi;
    const isTaken = this.#shell !== undefined && (!sender || hasControl);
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
