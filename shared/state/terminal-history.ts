import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import { logger } from "../logger/logger.ts";
import type { HistoryCommandFields } from "../records/history-command.ts";
import { initialTerminalsState, type TerminalHistory } from "./terminals-state.ts";

export const setTerminalHistory = createAction<TerminalHistory & { terminalId: string }>(
  "SET_TERMINAL_HISTORY",
);
export const appendTerminalHistoryCommand = createAction<{
  terminalId: string;
  command: HistoryCommandFields;
}>("APPEND_TERMINAL_HISTORY_COMMAND");

/** The commands of each terminal. */
export const terminalHistory = createReducer(initialTerminalsState, (builder) => {
  builder
    .addCase(setTerminalHistory, (state, { payload: { terminalId, ...history } }) => {
      // What has been run here stays, whatever the shell's own history says.
      const ownCommands = (state.history[terminalId]?.commands ?? []).filter(
        ({ completed_at }) => completed_at,
      );
      const isOwn = ({ script }: HistoryCommandFields) => ownCommands.some((own) => own.script === script);
      const imported = history.commands.filter((command) => !isOwn(command));
      state.history[terminalId] = { ...history, commands: [...imported, ...ownCommands] };
    })
    .addCase(appendTerminalHistoryCommand, (state, { payload: { terminalId, command } }) => {
      const history = state.history[terminalId];
      if (!history) {
        return logger.info("Action appendTerminalHistoryCommand: Terminal history was not found");
      }
      const known = history.commands.find(({ script }) => script === command.script);
      if (!known) return void history.commands.push(command);
      known.completed_at = command.completed_at;
      known.exit_code = command.exit_code;
      known.rating += 1;
    });
});
