/*
 * Keeps the shell path chosen for local terminals next to a list of paths added by hand. The
 * reducer answers the three plain actions and treats the two values separately, so a path can be
 * chosen without being on the list. It does not handle `detectShells`, so detected shells are not
 * stored here.
 */
import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import { createRequest } from "../actions/create-request.ts";
import type { RootState } from "./root-reducer.ts";

/** Which shell local terminals run; `null` leaves the choice to the system. */
interface LocalTerminalPathState {
  path: string | null;
  customPaths: string[];
}

/** The shells that can be run on this machine, each once. */
export const detectShells = createRequest<void, string[]>("DETECT_SHELLS");
export const addCustomLocalTerminalPath = createAction<string>("ADD_CUSTOM_LOCAL_TERMINAL_PATH");
export const removeCustomLocalTerminalPath = createAction<string>("REMOVE_CUSTOM_LOCAL_TERMINAL_PATH");
export const setLocalTerminalPath = createAction<{ path: string } | undefined>("SET_LOCAL_TERMINAL_PATH");

const initialState: LocalTerminalPathState = { path: null, customPaths: [] };

export const localTerminalPath = createReducer(initialState, (builder) =>
  builder
    .addCase(addCustomLocalTerminalPath, (state, { payload: path }) => {
      // A path that is already listed is skipped, so the list keeps the order of adding without
      // repeats.
      if (!state.customPaths.includes(path)) state.customPaths.push(path);
    })
    .addCase(removeCustomLocalTerminalPath, (state, { payload: path }) => {
      state.customPaths = state.customPaths.filter((other) => other !== path);
    })
    .addCase(setLocalTerminalPath, (state, { payload: option }) => {
      // Dispatching the action without a payload sets the choice back to `null`.
      state.path = option?.path ?? null;
    }),
);

export const localTerminalPathSelector = (state: RootState) => state.localTerminalPath.path;
