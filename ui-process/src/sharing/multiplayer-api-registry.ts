import type { TerminalSharing } from "../sessions/terminal-sharing.ts";
import type { TerminalApi } from "../terminal/terminal-api.ts";
import { MultiplayerShellBridge } from "./session/multiplayer-shell-bridge.ts";
import type { SharingContext } from "./sharing-context.ts";

/** The sharing of a window's terminals, by terminal id. The code of a session is loaded when the first one begins. */
export class MultiplayerApiRegistry implements TerminalSharing {
  readonly #context: SharingContext;
  readonly #bridges = new Map<string, MultiplayerShellBridge>();

  constructor(context: SharingContext) {
    this.#context = context;
  }

  createBridge(terminalApi: TerminalApi): MultiplayerShellBridge {
    const bridge = new MultiplayerShellBridge(this.#context, terminalApi);
    this.#bridges.set(terminalApi.id, bridge);
    terminalApi.disposables.add(() => this.#bridges.delete(terminalApi.id));
    return bridge;
  }

  find(terminalId: string): MultiplayerShellBridge | undefined {
    return this.#bridges.get(terminalId);
  }
}
