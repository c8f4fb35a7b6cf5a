import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import { windowDestroyed } from "../actions/windows.ts";

/** A terminal that waits for its turn to connect again. */
interface QueuedTerminal {
  id: string;
  /** Only this window can connect it. */
  windowId: number;
}

interface ReconnectState {
  terminalReconnectQueue: QueuedTerminal[];
  /** Milliseconds until the next attempt. */
  timer: number;
}

const TIMER_STEP_MS = 30_000;
const LONGEST_TIMER_MS = 60_000;

export const addTerminalToReconnectQueue = createAction<QueuedTerminal>("ADD_TERMINAL_TO_RECONNECT_QUEUE");
export const removeTerminalFromReconnectQueue = createAction<{ id: string }>(
  "REMOVE_TERMINAL_FROM_RECONNECT_QUEUE",
);
export const increaseReconnectTimer = createAction("INCREASE_RECONNECT_TIMER");
export const resetReconnectTimer = createAction("RESET_RECONNECT_TIMER");

const initialState: ReconnectState = { terminalReconnectQueue: [], timer: 0 };

export const reconnect = createReducer(initialState, (builder) =>
  builder
    .addCase(addTerminalToReconnectQueue, (state, { payload }) => {
      if (state.terminalReconnectQueue.some(({ id }) => id === payload.id)) return;
      state.terminalReconnectQueue.push(payload);
    })
    .addCase(removeTerminalFromReconnectQueue, (state, { payload }) => {
      state.terminalReconnectQueue = state.terminalReconnectQueue.filter(({ id }) => id !== payload.id);
    })
    .addCase(increaseReconnectTimer, (state) => {
      state.timer = Math.min(state.timer + TIMER_STEP_MS, LONGEST_TIMER_MS);
    })
    .addCase(resetReconnectTimer, (state) => {
      state.timer = 0;
    })
    .addCase(windowDestroyed, (state, { payload: windowId }) => {
      const others = state.terminalReconnectQueue.filter((terminal) => terminal.windowId !== windowId);
      if (others.length === state.terminalReconnectQueue.length) return;
      state.terminalReconnectQueue = others;
      if (others.length === 0) state.timer = 0;
    }),
);
