import type { Action } from "#shared/actions/create-action.ts";
import { saveHistoryCommands } from "#shared/actions/entities.ts";
import { lastLineOfIntegration } from "#shared/connecting/shell-integration-sequences.ts";
import type { Dispose } from "#shared/dispose.ts";
import { HistoryCommand, isValidCommandForHistory } from "#shared/records/history-command.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { appendTerminalHistoryCommand, setTerminalHistory } from "#shared/state/terminal-history.ts";
import { selectShellHistoryImportEnabled } from "#shared/state/terminal-settings.ts";
import { DisposableStore } from "../base/events/disposable-store.ts";
import type { TerminalMediator } from "../sessions/terminal-mediator.ts";
import { splitOneCommand } from "../terminal/one-command.ts";
import { type ShellHistory, ShellHistoryExtractor } from "./shell-history-extractor.ts";

interface WindowStore {
  getState(): RootState;
  dispatch(action: Action): unknown;
  subscribe(listener: () => void): Dispose;
}

/** Keeps a terminal's history, whether or not a view shows it: the shell's own, and what is run from then on. */
export function followCommandHistory(mediator: TerminalMediator, store: WindowStore): Dispose {
  const listeners = new DisposableStore().add(followImport(mediator, store)).add(followRuns(mediator, store));
  return () => listeners.dispose();
}

function followImport(mediator: TerminalMediator, { getState, dispatch, subscribe }: WindowStore): Dispose {
  let extractor: ShellHistoryExtractor | undefined;

  function takeHistory({ commands, status }: ShellHistory): void {
    const numbered = commands.map((command, id) => ({ ...command, id }));
    dispatch(setTerminalHistory({ terminalId: mediator.id, status, commands: numbered }));
    if (commands.length > 0) dispatch(saveHistoryCommands.request(commands));
  }
  const clearHistory = () => takeHistory({ commands: [], status: "not_available" });

  function followSetting(): void {
    if (selectShellHistoryImportEnabled(getState()) === (extractor !== undefined)) return;
    if (extractor) {
      extractor.dispose();
      extractor = undefined;
      clearHistory();
    } else {
      extractor = new ShellHistoryExtractor();
      extractor.onHistory.subscribe(takeHistory);
      extractor.activate(mediator);
    }
  }

  followSetting();
  const listeners = new DisposableStore()
    .add(subscribe(followSetting))
    .add(mediator.onShellReady.subscribe(() => extractor || clearHistory()))
    .add(() => extractor?.dispose());
  return () => listeners.dispose();
}

function followRuns(mediator: TerminalMediator, { dispatch }: WindowStore): Dispose {
  const { onCommandStarted, onCommandExited } = mediator.terminalApi;
  // A shell also reports an exit after an empty line, which must not count the last command again.
  let running: string | undefined;

  function takeExit({ exitCode }: { exitCode: string }): void {
    const script = running?.trimEnd();
    running = undefined;
    const protocol = mediator.currentConnection?.protocol;
    // What somebody else runs in a shared session, or ran in a recorded one, is not the user's history.
    if (protocol === "stream" || protocol === "session-log") return;
    if (!script || script === lastLineOfIntegration || !isValidCommandForHistory(script)) return;
    const now = Date.now();
    const command = new HistoryCommand({ script, exit_code: exitCode, completed_at: now });
    dispatch(appendTerminalHistoryCommand({ terminalId: mediator.id, command: { ...command, id: now } }));
    dispatch(saveHistoryCommands.request([command]));
  }

  const listeners = new DisposableStore()
    .add(
      onCommandStarted.subscribe(({ cmd }) => {
        running = splitOneCommand(cmd);
      }),
    )
    .add(onCommandExited.subscribe(takeExit));
  return () => listeners.dispose();
}
