import { createReducer } from "@reduxjs/toolkit";
import { type ActionMeta, createAction } from "../actions/create-action.ts";
import { windowDestroyed } from "../actions/windows.ts";
import type { RootState } from "./root-reducer.ts";

type ForwardingStatus = "starting" | "connected" | "disconnected";

/** A rule that is starting or running. Only its own window holds the tunnel. */
interface Forwarding {
  /** Of the rule. */
  localId: number;
  windowId: number | undefined;
  status: "starting" | "connected";
  /** What the rule said when its tunnel opened, which goes on while the rule is edited. */
  openRule?: string;
}

/** Starts a rule in the window that dispatches this, after those that are starting there already. */
export const startForwarding = createAction("portForwardings/START", (localId: number) => ({
  payload: localId,
  meta: {} as ActionMeta,
}));
/** Dispatched by the rule's own window. */
export const forwardingConnected = createAction(
  "portForwardings/CONNECTED",
  (payload: { localId: number; openRule: string }) => ({ payload, meta: {} as ActionMeta }),
);
/** Cancels a rule that is starting, and closes the tunnel of one that runs, whichever window has it. */
export const stopForwarding = createAction<number>("portForwardings/STOP");

/** The forwardings of all windows; those of one window are in the order in which they were started. */
export const portForwardings = createReducer<Forwarding[]>([], (builder) =>
  builder
    .addCase(startForwarding, (state, { payload: localId, meta: { windowId } }) => {
      if (ruleStatus(state, localId) === "disconnected")
        state.push({ localId, windowId, status: "starting" });
    })
    .addCase(forwardingConnected, (state, { payload, meta: { windowId } }) => {
      // Another window may have stopped the rule meanwhile, and even started it again.
      const own = state.find((each) => each.localId === payload.localId && each.windowId === windowId);
      if (own) Object.assign(own, { status: "connected", openRule: payload.openRule });
    })
    .addCase(stopForwarding, (state, { payload: localId }) =>
      state.filter((each) => each.localId !== localId),
    )
    .addCase(windowDestroyed, (state, { payload: windowId }) =>
      state.filter((each) => each.windowId !== windowId),
    ),
);

const forwardingOf = (forwardings: Forwarding[], localId: number | null) =>
  forwardings.find((each) => each.localId === localId);

export const ruleStatus = (forwardings: Forwarding[], localId: number | null): ForwardingStatus =>
  forwardingOf(forwardings, localId)?.status ?? "disconnected";

export const openRuleOf = (forwardings: Forwarding[], localId: number | null): string | undefined =>
  forwardingOf(forwardings, localId)?.openRule;

export const forwardingsOfWindow = ({ portForwardings }: RootState, windowId: number): Forwarding[] =>
  portForwardings.filter((each) => each.windowId === windowId);

/** The rule whose turn it is to connect in a window. */
export const startingRuleIdSelector = (state: RootState, windowId: number): number | undefined =>
  forwardingsOfWindow(state, windowId).find(({ status }) => status === "starting")?.localId;
