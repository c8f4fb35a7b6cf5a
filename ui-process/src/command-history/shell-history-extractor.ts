import type { Dispose } from "#shared/dispose.ts";
import { Subject } from "#shared/event-stream.ts";
import type { HistoryCommand } from "#shared/records/history-command.ts";
import { supportsHistoryImport } from "#shared/records/protocols.ts";
import type { TerminalMediator } from "../sessions/terminal-mediator.ts";
import { getHistoryCommand, parseShellHistory } from "./shell-history-files.ts";

export interface ShellHistory {
  commands: HistoryCommand[];
  status: "not_available" | "success" | "error";
}

/** By shell path: all local terminals of one shell have the same file. */
const localExtractions = new Map<string, Promise<HistoryCommand[]>>();

/** Reads the history file of a terminal's shell, each time that the shell is ready. */
export class ShellHistoryExtractor {
  readonly onHistory = new Subject<ShellHistory>();
  #stopListening: Dispose | undefined;

  activate(mediator: TerminalMediator): void {
    const read = async () => {
      const history = await readHistory(mediator);
      if (this.#stopListening) this.onHistory.emit(history);
    };
    this.#stopListening = mediator.onShellReady.subscribe(read);
    if (mediator.isShellReady) void read();
  }

  dispose(): void {
    this.#stopListening?.();
    this.#stopListening = undefined;
  }
}

async function readHistory(mediator: TerminalMediator): Promise<ShellHistory> {
  const connection = mediator.currentConnection;
  if (!connection || !supportsHistoryImport(connection.protocol)) {
    return { commands: [], status: "not_available" };
  }
  try {
    const extraction =
      connection.protocol === "local" ? extractLocal(mediator, connection.shellPath) : extract(mediator);
    return { commands: await extraction, status: "success" };
  } catch {
    return { commands: [], status: "error" };
  }
}

async function extractLocal(mediator: TerminalMediator, shellPath: string): Promise<HistoryCommand[]> {
  if (!shellPath) return [];
  const extraction = localExtractions.get(shellPath) ?? extract(mediator);
  localExtractions.set(shellPath, extraction);
  const commands = await extraction;
  // Its terminal may have closed before the file was read, so the next one tries again.
  if (commands.length === 0) localExtractions.delete(shellPath);
  return commands;
}

async function extract(mediator: TerminalMediator): Promise<HistoryCommand[]> {
  const shell = await mediator.getShell();
  const command = shell && getHistoryCommand(shell);
  if (!shell || !command) return [];
  const { result } = await mediator.execInBackground({ command, kind: "history" });
  return result.success ? parseShellHistory(shell, result.output) : [];
}
