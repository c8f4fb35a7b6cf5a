import { createAction as createActionMaker } from "@reduxjs/toolkit";

/** Metadata that is sent along with an action's payload. */
export interface ActionMeta {
  /** Ties the three members of a request family together. */
  requestId?: string;
  /** The process that first dispatched the action; set once by the relay and never overwritten. */
  windowId?: number;
  /** "local" keeps an action in the process that dispatched it. */
  scope?: "local";
  /** The only process that gets the action, besides the main process; for what changes no state. */
  receiver?: number;
  [detail: string]: unknown;
}

/** A type alias, not an interface, because the store's action type needs an implicit index signature. */
export type Action<Payload = unknown> = {
  type: string;
  payload?: Payload;
  error?: unknown;
  meta?: ActionMeta;
};

export const createAction = createActionMaker;

/** An action for one process. The other windows and the background process do not get it. */
export function createDirectedAction<Payload>(type: string) {
  return createActionMaker(type, (payload: Payload, receiver: number) => ({ payload, meta: { receiver } }));
}

/** An action that only the dispatching process reduces and acts on. */
export function createLocalAction<Payload = void>(type: string) {
  return createActionMaker(type, (payload: Payload) => ({ payload, meta: { scope: "local" as const } }));
}
