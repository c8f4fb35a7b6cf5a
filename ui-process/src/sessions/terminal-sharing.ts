import type { ServiceProvider, Shell } from "#shared/connecting/service-provider.ts";
import type { TerminalApi } from "../terminal/terminal-api.ts";

export type ShellInput = Pick<Shell, "sendData" | "sendBinary">;
export type ShellProvider = Pick<ServiceProvider, "shell" | "exec">;

/** Sits between a terminal and its shell, so that a shared session can decide who may type. */
export interface ShellBridge {
  /** Serves a connection to somebody else's terminal. */
  readonly participantShellProvider: ShellProvider;
  /** False while somebody else has control. */
  readonly takesInput: boolean;
  setShell(shell: ShellInput | undefined): void;
  /** Everything that this terminal sends to its shell goes through here. Returns false for what is dropped. */
  processTerminalData(data: string | Uint8Array): boolean;
  /** Ends the terminal's shared session, if it has one. */
  stopMultiplayer(): void;
}

/** The place that the sharing of terminals fills. */
export interface TerminalSharing {
  createBridge(terminalApi: TerminalApi): ShellBridge;
}
