import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import { saveHostOS } from "../actions/entities.ts";
import { windowDestroyed } from "../actions/windows.ts";
import { logger } from "../logger/logger.ts";
import { forgetShellIntegration } from "./terminal-connection.ts";
import type { TerminalRecord } from "./terminal-record.ts";
import { createTerminalAddCase, initialTerminalsState, type TerminalsState } from "./terminals-state.ts";

export const addOrphanTerminal = createAction<{ terminal: TerminalRecord }>("ADD_ORPHAN_TERMINAL");
export const removeTerminal = createAction<string>("REMOVE_TERMINAL");
export const updateTerminal = createAction<{ id: string; changes: Partial<TerminalRecord> }>(
  "UPDATE_TERMINAL",
);
export const updateTerminalTitle = createAction<{ terminalId: string; title: string }>(
  "UPDATE_TERMINAL_TITLE",
);
export const activateTerminal = createAction<string>("ACTIVATE_TERMINAL");
export const deactivateWindowTerminals = createAction<number>("DEACTIVATE_WINDOW_TERMINALS");
export const markTerminalsAsRead = createAction<{ terminalIds: string[] }>("MARK_TERMINALS_AS_READ");
// The id is drawn here, because in a reducer every process would get a different one.
export const generateWorkspaceTerminalId = createAction(
  "GENERATE_WORKSPACE_TERMINAL_ID",
  (terminalId: string) => ({ payload: terminalId, meta: { workspaceTerminalId: crypto.randomUUID() } }),
);
export const removeWorkspaceTerminalId = createAction<string>("REMOVE_WORKSPACE_TERMINAL_ID");
export const setAutocompleteStateForTerminalSession = createAction<{
  terminalId: string;
  state: TerminalRecord["autocompleteState"];
}>("SET_AUTOCOMPLETE_STATE_FOR_TERMINAL_SESSION");

export const terminalRecords = createReducer(initialTerminalsState, (builder) => {
  builder
    .addCase(addOrphanTerminal, (state, { payload }) => keepTerminal(state, payload.terminal))
    .addCase(updateTerminal, (state, { payload: { id, changes } }) => {
      const terminal = state.all[id];
      if (!terminal) return logger.info("Action updateTerminal: Terminal was not found");
      Object.assign(terminal, changes);
    })
    .addCase(activateTerminal, (state, { payload: id }) => {
      for (const terminal of Object.values(state.all)) terminal.isActive = terminal.id === id;
      const terminal = state.all[id];
      if (terminal) terminal.hasUnreadOutput = false;
    })
    .addCase(deactivateWindowTerminals, (state, { payload: windowId }) => {
      for (const terminal of Object.values(state.all)) {
        if (terminal.windowId === windowId) terminal.isActive = false;
      }
    })
    .addCase(markTerminalsAsRead, (state, { payload: { terminalIds } }) => {
      for (const id of terminalIds) {
        const terminal = state.all[id];
        if (terminal) terminal.hasUnreadOutput = false;
      }
    })
    .addCase(windowDestroyed, (state, { payload: windowId }) => {
      for (const terminal of Object.values(state.all)) {
        if (terminal.windowId === windowId) forgetTerminal(state, terminal);
      }
    });

  const addTerminalCase = createTerminalAddCase(builder);
  addTerminalCase(removeTerminal, (terminal, _, state) => forgetTerminal(state, terminal));
  builder.addCase(generateWorkspaceTerminalId, (state, { payload: id, meta }) => {
    const terminal = state.all[id];
    if (!terminal) return logger.info(`Action ${generateWorkspaceTerminalId.type}: Terminal was not found`);
    terminal.workspaceTerminalId ??= meta.workspaceTerminalId;
  });
  addTerminalCase(
    removeWorkspaceTerminalId,
    (terminal) => {
      delete terminal.workspaceTerminalId;
    },
    { skipWarning: true },
  );
  addTerminalCase(saveHostOS, (terminal, { os }) => {
    if (os) terminal.osName = os;
    else delete terminal.osName;
  });
  addTerminalCase(setAutocompleteStateForTerminalSession, (terminal, { state }) => {
    terminal.autocompleteState = state;
  });
  addTerminalCase(updateTerminalTitle, (terminal, { title }) => {
    terminal.title = title;
    terminal.isEditingTitle = false;
  });
});

export function keepTerminal(state: TerminalsState, terminal: TerminalRecord): void {
  state.all[terminal.id] = terminal;
}

function forgetTerminal(state: TerminalsState, { id, connectionId }: TerminalRecord): void {
  forgetShellIntegration(state, connectionId);
  delete state.all[id];
  delete state.history[id];
}
