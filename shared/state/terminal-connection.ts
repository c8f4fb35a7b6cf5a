import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import { initialTerminalsState, type TerminalsState } from "./terminals-state.ts";

export const establishTerminalConnection = createAction<string>("ESTABLISH_TERMINAL_CONNECTION");
// The time is taken here, because in a reducer every process would get a different one.
export const terminalDisconnect = createAction("TERMINAL_DISCONNECT", (terminalId: string) => ({
  payload: terminalId,
  meta: { timestamp: Date.now() },
}));
export const reconnectTerminal = createAction<{ terminalId: string; connectionOrigin: string }>(
  "RECONNECT_TERMINAL",
);
export const addShellIntegrationActivatedConnection = createAction<string>(
  "ADD_SHELL_INTEGRATION_ACTIVATED_CONNECTION",
);

/** The steps of a terminal's connection. */
export const terminalConnection = createReducer(initialTerminalsState, (builder) => {
  builder
    .addCase(establishTerminalConnection, (state, { payload: id }) => {
      const terminal = state.all[id];
      if (terminal) terminal.connectionEstablished = true;
    })
    .addCase(terminalDisconnect, (state, { payload: id, meta }) => {
      const terminal = state.all[id];
      if (!terminal) return;
      forgetShellIntegration(state, terminal.connectionId);
      terminal.disconnectTimestamp = meta.timestamp;
      terminal.connectionProcess = "error";
    })
    .addCase(reconnectTerminal, (state, { payload: { terminalId } }) => {
      const terminal = state.all[terminalId];
      if (terminal) terminal.disconnectTimestamp = null;
    })
    .addCase(addShellIntegrationActivatedConnection, (state, { payload: connectionId }) => {
      state.shellIntegrationActivatedConnections.push(connectionId);
    });
});

export function forgetShellIntegration(state: TerminalsState, connectionId: string): void {
  state.shellIntegrationActivatedConnections = state.shellIntegrationActivatedConnections.filter(
    (id) => id !== connectionId,
  );
}
