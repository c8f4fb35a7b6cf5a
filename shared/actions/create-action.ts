import { createAction as createActionMaker } from "@reduxjs/toolkit";

/** What travels with an action beside its payload. */
export interface ActionMeta {
  /** Ties the three members of a request family together. */
  requestId?: string;
  /** The process that dispatched the action first; stamped on the way, never overwritten. */
  windowId?: number;
  /** "local" keeps an action in the process that dispatched it. */
  scope?: "local";
  [detail: string]: unknown;
}

/** No interface: the store takes only records that may have further fields. */
export type Action<Payload = unknown> = {
  type: string;
  payload?: Payload;
  error?: unknown;
  meta?: ActionMeta;
};

export const createAction = createActionMaker;

/** An action that only the dispatching process reduces and acts on. */
export function createLocalAction<Payload = void>(type: string) {
  return createActionMaker(type, (payload: Payload) => ({ payload, meta: { scope: "local" as const } }));
}
