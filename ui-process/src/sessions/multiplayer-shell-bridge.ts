import type { Connection } from "#shared/connecting/connection.ts";
import type { Shell } from "#shared/connecting/service-provider.ts";

/** Shares one terminal live with other people. */
export interface MultiplayerApi {
  startMultiplayerByHost(details: { connection: Connection; [detail: string]: unknown }): void;
  stopMultiplayer(): void;
  dispose(): void;
}

/** The sharing of a window's terminals, by terminal id. */
export interface MultiplayerApiRegistry {
  getOrCreateMultiplayerApi(terminalId: string): MultiplayerApi | undefined;
  dispose(terminalId: string): void;
}

/** Sits between a terminal and its shell, so that a shared session can decide who may type. */
export class MultiplayerShellBridge {
  readonly multiplayerApi: MultiplayerApi | undefined;
  #shell: Pick<Shell, "sendData"> | undefined;

  constructor(multiplayerApi: MultiplayerApi | undefined) {
    this.multiplayerApi = multiplayerApi;
  }

  setShell(shell: Pick<Shell, "sendData"> | undefined): void {
    this.#shell = shell;
  }

  processTerminalData(text: string): void {
    this.#shell?.sendData(text);
  }
}
