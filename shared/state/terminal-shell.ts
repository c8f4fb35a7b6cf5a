import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import type { ActiveCommand, TerminalRecord } from "./terminal-record.ts";
import { createTerminalAddCase, initialTerminalsState } from "./terminals-state.ts";

export const setTerminalCwd = createAction<{
  terminalId: string;
  cwd: string;
  /** The shell reports from its beginning, so the first directory is the one in which it begins. */
  isFromStart?: boolean;
}>("SET_TERMINAL_CWD");
export const setTerminalStartupContextRestorationState = createAction<{
  terminalId: string;
  state: TerminalRecord["startupContextRestorationState"];
}>("SET_TERMINAL_STARTUP_CONTEXT_RESTORATION_STATE");
export const setActiveTerminalCommandStarted = createAction<{
  terminalId: string;
  command: string;
  [detail: string]: unknown;
}>("SET_ACTIVE_TERMINAL_COMMAND_STARTED");
export const setActiveTerminalCommandExited = createAction<{
  terminalId: string;
  exitCode: number;
  endTimestamp: number;
  [detail: string]: unknown;
}>("SET_ACTIVE_TERMINAL_COMMAND_EXITED");
export const markActiveTerminalCommandAsDurational = createAction<{ terminalId: string }>(
  "MARK_ACTIVE_TERMINAL_COMMAND_AS_DURATIONAL",
);

/** The directory and the command of each terminal's shell, as shell integration reports them. */
export const terminalShell = createReducer(initialTerminalsState, (builder) => {
  const addTerminalCase = createTerminalAddCase(builder);
  addTerminalCase(setTerminalCwd, (terminal, { cwd, isFromStart }) => {
    if (isFromStart && terminal.cwd === undefined) terminal.homeDirectory ??= cwd;
    terminal.cwd = cwd;
  });
  addTerminalCase(setTerminalStartupContextRestorationState, (terminal, { state }) => {
    terminal.startupContextRestorationState = state;
    if (state !== "canceled") return;
    delete terminal.cwd;
    delete terminal.activeCommand;
  });
  addTerminalCase(setActiveTerminalCommandStarted, (terminal, { terminalId: _, ...command }) => {
    terminal.activeCommand = {
      ...command,
      isDurational: false,
      isRead: terminal.isActive,
      isRestorationCommand: terminal.startupContextRestorationState === "restoring",
    };
    delete terminal.activeCommand.exitCode;
    delete terminal.activeCommand.endTimestamp;
  });
  const changeActiveCommand = (terminal: TerminalRecord, changes: Partial<ActiveCommand>) => {
    if (terminal.activeCommand) Object.assign(terminal.activeCommand, changes);
  };
  addTerminalCase(setActiveTerminalCommandExited, (terminal, { terminalId: _, ...result }) =>
    changeActiveCommand(terminal, { ...result, isRead: terminal.isActive }),
  );
  addTerminalCase(markActiveTerminalCommandAsDurational, (terminal) =>
    changeActiveCommand(terminal, { isDurational: true }),
  );
});
