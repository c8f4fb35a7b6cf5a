import { createReducer } from "@reduxjs/toolkit";
import { createLocalAction } from "#shared/actions/create-action.ts";

/** The local ids of the rules that this window runs. */
export interface ForwardingsState {
  /** The rules that are starting: the first one connects, and the others wait for their turn. */
  queue: number[];
  connected: number[];
}

export type ForwardingStatus = "starting" | "connected" | "disconnected";

export const startForwarding = createLocalAction<number>("portForwardings/START");
export const forwardingConnected = createLocalAction<number>("portForwardings/CONNECTED");
/** Cancels a rule that is starting, and closes the tunnel of one that runs. */
export const stopForwarding = createLocalAction<number>("portForwardings/STOP");

export function ruleStatus({ queue, connected }: ForwardingsState, localId: number | null): ForwardingStatus {
  if (connected.includes(localId!)) return "connected";
  return queue.includes(localId!) ? "starting" : "disconnected";
}

const without = (ids: number[], id: number) => ids.filter((each) => each !== id);

export const portForwardings = createReducer<ForwardingsState>({ queue: [], connected: [] }, (builder) =>
  builder
    .addCase(startForwarding, (state, { payload: id }) => {
      if (ruleStatus(state, id) === "disconnected") state.queue.push(id);
    })
    .addCase(forwardingConnected, (state, { payload: id }) => {
      state.queue = without(state.queue, id);
      state.connected.push(id);
    })
    .addCase(stopForwarding, (state, { payload: id }) => {
      state.queue = without(state.queue, id);
      state.connected = without(state.connected, id);
    }),
);
